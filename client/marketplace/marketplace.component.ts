/*
 * Loads the active organisation's tools and shows them grouped and filtered. A single method does
 * the loading; it is called by an effect when something the catalogue depends on changes, and by
 * the switch service when the list is outdated. Each load cancels the one before, so state and
 * tools come from the latest request. Groups, marked tag and banner are derived from signals.
 * Without the marketplace feature, or when the server denies permission, the user is led to the
 * chats.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  computed,
  effect,
  inject,
  signal,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { ManageService } from '@api/manage/manage.service';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { settings } from '@core/environment/settings';
import { CompanyFeaturesEnum } from '@base/protocol/companies';
import type { MarketplaceModule } from '@core/models/company/marketplace-module';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { ButtonComponent } from '@kit/button/button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { IconComponent } from '@kit/icon/icon.component';
import { HeadMarkComponent } from '@kit/layout/head-mark.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import type { Subscription } from 'rxjs';
import { MarketplaceTag, type ToolFilter, groupsOf, tagTextsOf } from './catalogue';
import { ToolDialogComponent } from './tool-dialog.component';
import { ToolSwitchService } from './tool-switch.service';

/** The page on which an administrator switches the organisation's tools on and off. */
@Component({
  selector: 'app-marketplace',
  imports: [
    ButtonComponent,
    HeadMarkComponent,
    IconComponent,
    LoadFailedComponent,
    SearchInputComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './marketplace.component.html',
  styleUrl: './marketplace.component.css',
  host: { class: 'sheet' },
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MarketplaceComponent {
  private readonly manage = inject(ManageService);
  private readonly session = inject(TolvarinService);
  private readonly router = inject(Router);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly dialogs = injectDialogs();
  private readonly company = inject(Store).selectSignal(selectActiveCompany);
  protected readonly permissions = inject(Store).selectSignal(selectPermissions);

  /**
   * In the order of declaration, so All comes first.
   */
  protected readonly tags = Object.values(MarketplaceTag);
  protected readonly tagTextsOf = tagTextsOf;
  protected readonly state = signal<'loading' | 'loaded' | 'failed'>('loading');
  protected readonly filter = signal<ToolFilter>({ tag: MarketplaceTag.All });
  private readonly marketplaceTools = signal<MarketplaceModule[]>([]);
  private readonly language = toSignal(this.session.userLanguage$, { requireSync: true });
  private readonly isLight = toSignal(this.session.isLightMode, { requireSync: true });
  /** Whose catalogue is shown. */
  private companyId = 0;
  /**
   * The latest request; it is ended before the next one starts and when the page is destroyed.
   */
  private request?: Subscription;

  protected readonly groups = computed(() => groupsOf(this.marketplaceTools(), this.filter()));
  /** A search looks through all tools. */
  protected readonly activeTagFilter = computed(() => {
    // The filter holds either a term or a tag, so while a term is set, the chip All is marked.
    const filter = this.filter();
    return 'tag' in filter ? filter.tag : MarketplaceTag.All;
  });
  /**
   * For 'de' in the dark theme the image is de_dm_marketplace_collaboard_banner.webp. The link
   * knows two cases only: every language but 'en' gets the German site.
   */
  protected readonly banner = computed(() => ({
    image: `./assets/images/${this.language()}_${this.isLight() ? 'lm' : 'dm'}_marketplace_collaboard_banner.webp`,
    link: this.language() === 'en' ? settings().collaboardSiteEn : settings().collaboardSiteDe,
  }));
  /** What the catalogue depends on. The organisation's record also changes with every unread message. */
  private readonly catalogueKey = computed(() => {
    // The key is a string so that a new record with the same contents gives an equal value and the
    // effect stays quiet. The tools are copied before sorting, since sort works in place and the
    // array belongs to the store; a mere change of their order causes no reload.
    const company = this.company();
    return (
      company &&
      JSON.stringify([company.id, company.features, [...company.marketplaceTools].sort(), this.language()])
    );
  });

  constructor() {
    effect(() => {
      // No active company means no key and no load. The method reads the company and language
      // signals itself; without untracked the effect would depend on the whole record and load
      // again whenever it is replaced.
      if (this.catalogueKey()) untracked(() => this.listMarketplaceTools());
    });
    // Covers reloads for which the key may not have changed. Without an argument
    // takeUntilDestroyed needs an injection context, so this has to stay in the constructor.
    inject(ToolSwitchService)
      .outdated$.pipe(takeUntilDestroyed())
      .subscribe(() => this.listMarketplaceTools());
    this.destroyRef.onDestroy(() => this.request?.unsubscribe());
  }

  protected listMarketplaceTools(): void {
    const company = this.company();
    // Comes before every exit, so a late answer for a former organisation or language cannot
    // overwrite the current state.
    this.request?.unsubscribe();
    // The optional call also catches a missing company, which leads to the chats as well.
    if (!company?.hasFeature(CompanyFeaturesEnum.Marketplace))
      return void this.router.navigateByUrl('/chats');
    // Tools and dialogs of another organisation must not stay visible under the new one. A reload
    // for the same organisation keeps both while it waits.
    if (company.id !== this.companyId) {
      this.companyId = company.id;
      this.marketplaceTools.set([]);
      this.dialogs.closeAll();
    }
    this.state.set('loading');
    // Failures arrive as an ApiError value among the results, not through an error callback, hence
    // the instanceof checks.
    this.request = this.manage.listMarketplaceModules(company.id, this.language()).subscribe((tools) => {
      this.state.set(tools instanceof ApiError ? 'failed' : 'loaded');
      // A failed load empties the list, even if an earlier one had filled it.
      this.marketplaceTools.set(tools instanceof ApiError ? [] : tools);
      if (!(tools instanceof ApiError)) return;
      console.error(
        '[Error] MarketplaceComponent.listMarketplaceTools failed to listMarketplaceModules',
        tools,
      );
      // Any other failure leaves the page in the state 'failed'.
      if (tools.shortMessage === 'no_permission') void this.leaveWithoutPermission();
    });
  }

  protected openActivationModals(tool: MarketplaceModule): void {
    // Passes the organisation whose catalogue was loaded rather than asking again for the active
    // one.
    void this.dialogs.open(async () => ToolDialogComponent, { tool, companyId: this.companyId });
  }

  private async leaveWithoutPermission(): Promise<void> {
    const text = 'globalError.NoPermissionForMarketplace';
    await this.messages.showNotice(DialogMessageKind.error, `${text}.title`, `${text}.message`);
    // The page may have been left while the notice was open; navigating then would pull the user
    // away from where they went.
    if (!this.destroyRef.destroyed) await this.router.navigateByUrl('/chats');
  }
}
