/*
 * Reads the organisations and the active one from the store as signals, and derives from them what
 * the logo and its popover show. A choice goes back as an action, after the state that belongs to
 * the organisation being left has been cleared. The component keeps no copy of the selection, so
 * the view changes when the store does.
 */
import type { ConnectedPosition } from '@angular/cdk/overlay';
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { ChatTypeEnum } from '@core/models/chats/chat';
import type { Company } from '@core/models/company/company';
import { TolvarinService } from '@core/session/tolvarin.service';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { selectActiveCompany, selectCompanies, SetActiveCompanyAction } from '@core/store/companies';
import { IconComponent } from '@kit/icon/icon.component';
import { PopoverComponent } from '@kit/popover/popover.component';
import { PopoverDirective } from '@kit/popover/popover.directive';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { ChatService } from '@messaging/chats/chat.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { CompanyItemComponent } from './company-item.component';
import { CompanyLogoComponent } from '@kit/avatar/company-logo.component';

const OVERLAP_PX = 9;

/** Shows the active organisation; who belongs to several switches here. */
@Component({
  selector: 'app-company-switcher',
  imports: [
    CompanyItemComponent,
    CompanyLogoComponent,
    IconComponent,
    PopoverComponent,
    PopoverDirective,
    TooltipDirective,
    TranslatePipe,
  ],
  templateUrl: './company-switcher.component.html',
  styleUrl: './company-switcher.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CompanySwitcherComponent {
  private readonly store = inject(Store);
  private readonly router = inject(Router);
  private readonly chats = inject(ChatService);
  private readonly language = toSignal(inject(TolvarinService).userLanguage$);

  protected readonly companies = this.store.selectSignal(selectCompanies);
  protected readonly activeCompany = this.store.selectSignal(selectActiveCompany);
  /**
   * Falls back to the first organisation while none is active; with an empty list it is undefined.
   */
  protected readonly shown = computed(() => this.activeCompany() ?? this.companies()[0]);
  /**
   * The active organisation counts here as well, not just the others.
   */
  protected readonly companyWithOpenMessages = computed(() =>
    this.companies().some(({ unreadMessages }) => unreadMessages > 0),
  );
  /** Beside the logo, its lower corners level with it. */
  protected readonly position = computed<ConnectedPosition[]>(() => {
    // Start and end follow the reading direction, but offsetX is in plain pixels to the right. The
    // popover lies right of the logo and moves by -9, or left of it in Arabic and moves by 9.
    // Until the language is known, the first case holds.
    const towardsLogo = this.language() === 'ar' ? OVERLAP_PX : -OVERLAP_PX;
    return [
      { originX: 'end', originY: 'bottom', overlayX: 'start', overlayY: 'bottom', offsetX: towardsLogo },
    ];
  });
  @persistedField(StorageKey.LastUrl) private accessor lastUrl: string | undefined;

  protected select(company: Company): void {
    // The chats page would return to a chat of the organisation that is left.
    this.lastUrl = undefined;
    // An open channel is left for the list of chats, while a chat of another type stays open. The
    // navigation is not awaited, so the action below is dispatched before it ends.
    if (this.chats.activeChat?.type === ChatTypeEnum.Channel) void this.router.navigateByUrl('/chats');
    this.store.dispatch(new SetActiveCompanyAction(company));
  }
}
