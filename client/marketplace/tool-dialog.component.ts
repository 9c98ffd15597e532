/*
 * Presents one marketplace tool and lets the user switch it on or off for one fixed organisation.
 * The descriptive texts load on init and can be requested again after a failure. Switching on
 * takes two calls of confirmActivation, while switching off goes through confirmActivation to
 * raise the question and then through disable. Both ways end in switchTool, which keeps the
 * progress and failure signals and leaves the request and the store update to ToolSwitchService.
 * The button text follows the store's companies, so it changes as soon as that update arrives.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  type OnInit,
  computed,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ManageService } from '@api/manage/manage.service';
import type { MarketplaceToolsEnum } from '@base/protocol/companies';
import type { MarketplaceModule, MarketplaceModuleTexts } from '@core/models/company/marketplace-module';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectCompanies } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { IconComponent } from '@kit/icon/icon.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { AlertComponent } from '@kit/panels/alert.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SliderComponent, SliderItemComponent } from '@kit/panels/slider.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { Store } from '@ngrx/store';
import { tagTextsOf } from './catalogue';
import { ToolSwitchService } from './tool-switch.service';

/** Describes one tool and switches it on after two clicks, or asks before it is switched off. */
@Component({
  selector: 'app-tool-dialog',
  imports: [
    AlertComponent,
    DIALOG_PARTS,
    IconComponent,
    InfoBannerComponent,
    LoadFailedComponent,
    SliderComponent,
    SliderItemComponent,
    SpinnerComponent,
  ],
  templateUrl: './tool-dialog.component.html',
  styleUrl: './tool-dialog.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ToolDialogComponent implements OnInit {
  readonly tool = input.required<MarketplaceModule>();
  /** The organisation whose catalogue was shown, whichever is active later. */
  readonly companyId = input.required<number>();
  readonly closed = output<void>();
  private readonly manage = inject(ManageService);
  private readonly tools = inject(ToolSwitchService);
  private readonly session = inject(TolvarinService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly companies = inject(Store).selectSignal(selectCompanies);
  protected readonly permissions = inject(Store).selectSignal(selectPermissions);

  protected readonly tags = computed(() => tagTextsOf(this.tool()));
  /**
   * Starts from the catalogue's activation date and starts over when the tool input changes. It is
   * a linked signal, not a computed one, because confirmActivation also sets it.
   */
  protected readonly isDisabling = linkedSignal(() => !!this.tool().activatedAt);
  protected readonly texts = signal<MarketplaceModuleTexts | null>(null);
  protected readonly textsFailed = signal(false);
  protected readonly firstClickConfirmation = signal(false);
  protected readonly isSwitching = signal(false);
  protected readonly switchFailed = signal(false);
  /**
   * Reads the store, not activatedAt, so it reflects a switch made while the dialog is open. An
   * organisation missing from the store counts as off.
   */
  private readonly isOn = computed(() => {
    const company = this.companies().find(({ id }) => id === this.companyId());
    return !!company?.hasMarketplaceTool(this.tool().identifier as MarketplaceToolsEnum);
  });
  protected readonly confirmationBtnText = computed(() => {
    if (this.isOn()) return 'dashboard.marketplace.confirmationBtn.deactivate';
    return this.firstClickConfirmation()
      ? 'dashboard.marketplace.confirmationBtn.confirmActivation'
      : 'dashboard.marketplace.confirmationBtn.activate';
  });

  ngOnInit(): void {
    this.loadTexts();
  }

  protected loadTexts(): void {
    const { id, name } = this.tool();
    this.textsFailed.set(false);
    this.manage
      .getMarketplaceToolTexts(this.companyId(), id, this.session.userLanguage)
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe((texts) => {
        // A failed request arrives here as an ApiError value in the normal callback, so it has to
        // be told apart from the texts by its type.
        if (!(texts instanceof ApiError)) return this.texts.set(texts);
        console.error(
          `[ERROR] MarketplaceComponent.openActivationModal failed to retrieve module info ${name}`,
        );
        this.textsFailed.set(true);
      });
  }

  /**
   * For a tool that is off, the first click only sets firstClickConfirmation and the second sends
   * the request. If that fails, the flag stays set, so a third click tries again at once. For a
   * tool that is on, nothing is sent here: the click only brings up the question that disable
   * answers.
   */
  protected async confirmActivation(): Promise<void> {
    if (this.isOn()) {
      this.switchFailed.set(false);
      this.isDisabling.set(true);
    } else if (!this.firstClickConfirmation()) this.firstClickConfirmation.set(true);
    else if (await this.switchTool(true)) this.firstClickConfirmation.set(false);
  }

  /**
   * The dialog may be destroyed while the request runs, and emitting from an output of a destroyed
   * component throws. After a failure it stays open with switchFailed set.
   */
  protected async disable(): Promise<void> {
    if ((await this.switchTool(false)) && !this.destroyRef.destroyed) this.closed.emit();
  }

  /**
   * Clears the last failure before the request, so an old error is not shown beside the spinner.
   */
  private async switchTool(on: boolean): Promise<boolean> {
    this.switchFailed.set(false);
    this.isSwitching.set(true);
    const isDone = await this.tools.switchTool(this.companyId(), this.tool(), on);
    this.isSwitching.set(false);
    this.switchFailed.set(!isDone);
    return isDone;
  }
}
