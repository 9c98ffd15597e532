import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  Injector,
  signal,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { whenIdle } from '@base/when-idle';
import { isNarrow } from '@core/services/current-window-width';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompanyChannels } from '@core/store/chats';
import { selectActiveCompany, selectCompanies } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { selectUnreadChatsCount } from '@core/store/unread-chats-count';
import { selectUserInfo } from '@core/store/user-info';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { NotificationCenterService } from '@messaging/notifications/notification-center.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { type Area, offeredAreas } from '../areas';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { CompanySwitcherComponent } from './company-switcher.component';
import { NavigationItemComponent } from './navigation-item.component';

/** The column at the window's edge: the user, the areas, their organisations and the settings. */
@Component({
  selector: 'app-navigation',
  imports: [
    CompanySwitcherComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    NavigationItemComponent,
    ProfileImageComponent,
    TranslatePipe,
  ],
  templateUrl: './navigation.component.html',
  styleUrl: './navigation.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class NavigationComponent {
  private readonly store = inject(Store);
  private readonly router = inject(Router);
  protected readonly panes = inject(ResponsiveWebAppService);
  protected readonly isNarrow = isNarrow;

  protected readonly settingsEntry = '/client-settings/email';
  protected readonly brand = inject(TolvarinService).appType;
  protected readonly user = this.store.selectSignal(selectUserInfo);
  protected readonly companies = this.store.selectSignal(selectCompanies);
  protected readonly isSettingsMenuOpen = signal(false);
  protected readonly hasSidebar = toSignal(this.panes.showRightSidebar$, { requireSync: true });
  private readonly activeCompany = this.store.selectSignal(selectActiveCompany);
  private readonly permissions = this.store.selectSignal(selectPermissions);
  private readonly channels = this.store.selectSignal(selectActiveCompanyChannels);
  private readonly unreadChats = this.store.selectSignal(selectUnreadChatsCount);
  /** A narrow window hides the bell. */
  protected readonly openNotifications = signal(0);
  private readonly hasConferences = inject(DeveloperToolsService).isFlagEnabled(DeveloperFlags.Livekit);

  private readonly moves = toSignal(this.router.events);
  /** A second click leaves the open chat where it is, beside its list. A narrow window shows the list in its place. */
  protected readonly chatsLink = computed(() => {
    this.moves();
    const [address] = this.router.url.split('?');
    return [!isNarrow() && address.startsWith('/chats/') ? address : '/chats'];
  });
  protected readonly areas = computed(() =>
    offeredAreas({ company: this.activeCompany(), permissions: this.permissions() }).filter(
      ({ path }) => path !== 'conference' || this.hasConferences,
    ),
  );
  protected readonly hasCompanySettings = computed(() => !!this.activeCompany()?.hasAdminPermission);
  protected readonly hasUnreadChats = computed(
    () =>
      !!this.activeCompany()?.unreadMessages ||
      this.unreadChats().conversations > 0 ||
      this.channels().some(({ membership }) => membership?.isMarkedAsUnread),
  );

  constructor() {
    const [injector, lifetime] = [inject(Injector), inject(DestroyRef)];
    // Its first question must not delay the chat list.
    whenIdle(() => {
      if (lifetime.destroyed) return;
      injector
        .get(NotificationCenterService)
        .openNotificationsCount$.pipe(takeUntilDestroyed(lifetime))
        .subscribe((count) => this.openNotifications.set(count ?? 0));
    });
  }

  /** Within the settings only their list comes back, so that nothing half typed is lost. */
  protected navigate(target: string): void {
    const isThere = this.router.url.includes('client-settings') && target.includes('client-settings');
    if (isThere) this.panes.setShowClientSettingsbar(true);
    else void this.router.navigateByUrl(target);
  }

  /** Where one pane shows at a time, the area's own list comes first. */
  protected showList({ path }: Area): void {
    if (!isNarrow()) return;
    if (path === 'chats') this.panes.setShowChatlist(true);
    if (path === 'contacts') this.panes.setShowContactlist(true);
    if (path === 'broadcasts') this.panes.setShowBroadcastsList(true);
  }
}
