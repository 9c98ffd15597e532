import { NgComponentOutlet } from '@angular/common';
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  type OnDestroy,
  signal,
  type Type,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { fetchPatiently } from '@core/dialogs/missing-code';
import { isNarrow } from '@core/services/current-window-width';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { AppearanceMode, TolvarinService } from '@core/session/tolvarin.service';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { NavigationItemComponent } from '../navigation/navigation-item.component';
import { sidebarButtons, sidebarPanels } from './sidebar-contents';
import { SidebarPanelComponent } from './sidebar-panel.component';

/** The search in all chats; after a reload its address has lost a slash. */
const GLOBAL_SEARCH = /^\/global-search\/*$/;

/** The icon column at the end of every signed-in screen, and the one panel beside it. */
@Component({
  selector: 'app-sidebar',
  imports: [
    IconButtonComponent,
    NavigationItemComponent,
    NgComponentOutlet,
    SidebarPanelComponent,
    TranslatePipe,
  ],
  templateUrl: './sidebar.component.html',
  styleUrl: './sidebar.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '[class.active]': 'panel()',
    '(window:beforeunload)': 'sidebar.setActiveSidebarType(null)',
  },
})
export class SidebarComponent implements OnDestroy {
  private readonly router = inject(Router);
  private readonly session = inject(TolvarinService);
  protected readonly developerTools = inject(DeveloperToolsService);
  protected readonly sidebar = inject(RightSidebarService);

  @persistedField(StorageKey.ActiveSidebarType) accessor activeSidebarType: ActiveSidebarTypeEnum | null =
    null;
  private readonly panes = inject(ResponsiveWebAppService);
  private readonly isWanted = toSignal(this.panes.showRightSidebar$);
  protected readonly showRightSidebar = computed(() => !isNarrow() || this.isWanted());
  protected readonly panel = computed(() => {
    const type = this.sidebar.activeSidebarType();
    return type && sidebarPanels[type] ? type : null;
  });
  protected readonly buttons = sidebarButtons.map(() => signal<Type<unknown> | null>(null));
  protected readonly isSearching = toSignal(
    this.router.events.pipe(map(() => GLOBAL_SEARCH.test(this.router.url))),
  );
  protected readonly hasThemeSwitch = this.developerTools.isFlagEnabled(DeveloperFlags.ChangeTheme);
  protected readonly hasDeveloperEntry = this.developerTools.isFlagEnabled(DeveloperFlags.DevToolsEnabled);
  protected readonly isLight = toSignal(this.session.isLightMode, { requireSync: true });

  constructor() {
    this.sidebar.setActiveSidebarType(null);
    effect(() => (this.activeSidebarType = this.sidebar.activeSidebarType()));
    // An open panel stays when the window gets narrow.
    effect(() => {
      if (!isNarrow()) this.panes.setShowRightSidebar(!!this.panel());
    });
    afterNextRender(() => this.loadButtons());
  }

  ngOnDestroy(): void {
    this.sidebar.setActiveSidebarType(null);
  }

  protected openSearch(): void {
    // In a narrow window, an open panel would cover the search, and the icons leave it no room.
    if (isNarrow()) {
      this.sidebar.setActiveSidebarType(null);
      this.panes.setShowRightSidebar(false);
    }
    void this.router.navigate(['/global-search']);
  }

  protected changeTheme(): void {
    this.session.changeAppearance(this.isLight() ? AppearanceMode.Dark : AppearanceMode.Default);
  }

  private loadButtons(): void {
    sidebarButtons.forEach((load, index) => {
      void fetchPatiently(load).then((button) => this.buttons[index].set(button));
    });
  }
}
