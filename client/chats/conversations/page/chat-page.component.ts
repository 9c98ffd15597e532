import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  EnvironmentInjector,
  inject,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router, RouterOutlet } from '@angular/router';
import { whenIdle } from '@base/when-idle';
import { isNarrow } from '@core/services/current-window-width';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { filter, map, startWith } from 'rxjs';
import { ParserService } from '../../message-view/text/parser.service';
import { prepareChatScreen } from '../../chat-screen';
import { ChatListComponent } from '../list/chat-list.component';

const CHATS = '/chats';

/** The list of chats beside the open one. Whoever comes back finds the chat that they last had open. */
@Component({
  selector: 'app-chat-page',
  imports: [ChatListComponent, RouterOutlet],
  template: `
    <app-chat-list />
    <section class="sheet" [class.hidden]="isBehindList()"><router-outlet /></section>
  `,
  styles: `
    :host {
      display: flex;
      min-width: 0;
      min-height: 0;
    }

    .sheet {
      flex: 1;
    }

    .hidden,
    router-outlet {
      display: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatPageComponent {
  private readonly router = inject(Router);
  private readonly panes = inject(ResponsiveWebAppService);

  @persistedField(StorageKey.LastUrl) accessor lastUrl: string | undefined;
  /** Where the user was when the area was left; only its first navigation leads back there. */
  private returnTo?: string;
  private readonly isListWanted = toSignal(this.panes.showChatlist$, { requireSync: true });
  private readonly list = viewChild(ChatListComponent);
  /** They lead to a chat, for whoever has none open. */
  readonly dialogs = computed(() => this.list()?.chatDialogs());
  /** A narrow window has room for one of the two. */
  protected readonly isBehindList = computed(() => isNarrow() && this.isListWanted());

  constructor() {
    const injector = inject(EnvironmentInjector);
    const isListAlone = () => this.router.url === CHATS && !this.router.currentNavigation();
    afterNextRender(() => whenIdle(() => void prepareChatScreen(injector, isListAlone)));
    // Its worker starts while the chats load.
    inject(ParserService);
    if (this.lastUrl !== CHATS) this.returnTo = this.lastUrl;
    this.router.events
      .pipe(
        filter((event) => event instanceof NavigationEnd),
        map(({ urlAfterRedirects }) => urlAfterRedirects),
        // At the start of the client, the first navigation has ended before this page is made.
        startWith(...(this.router.currentNavigation() ? [] : [this.router.url])),
        filter((url) => url.includes(CHATS) && !url.includes('(print:')),
        takeUntilDestroyed(),
      )
      .subscribe((url) => this.onNavigation(url));
  }

  private onNavigation(url: string): void {
    const returnTo = this.returnTo;
    this.returnTo = undefined;
    this.lastUrl = url;
    // A narrow window shows the list first; elsewhere the chat lies beside it.
    if (url === CHATS && returnTo && !isNarrow())
      return void this.router.navigateByUrl(returnTo, { replaceUrl: true });
    // A chat opened from a dialog or a notice would else lie behind the list.
    this.panes.setShowChatlist(url === CHATS);
    this.panes.setShowNavigationbar(url === CHATS);
  }
}
