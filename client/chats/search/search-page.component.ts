/*
 * Turns the address into a search screen. The route's parameters give `reference`, which drives
 * the `lookup` of the chat, and the template picks from both: no reference searches all chats, a
 * running lookup shows the spinner, a found chat is searched, and anything else offers a retry
 * that reloads the lookup. Swipes on the sheet go to the shared state of the two side bars.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, computed, inject, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute, Router } from '@angular/router';
import { Chat, type ChatTypeEnum } from '@core/models/chats/chat';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { HeadMarkComponent } from '@kit/layout/head-mark.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { ChatService } from '@messaging/chats/chat.service';
import { TranslatePipe } from '@ngx-translate/core';
import { chatLink } from '@messaging/chats/chat-title';
import { QuotedMessagesService } from '../message-view/bubble/quoted-messages.service';
import { GlobalSearchComponent } from './global-search.component';

/** The search as a screen of its own: in the chat that the address names, else in all chats. */
@Component({
  selector: 'app-search-page',
  imports: [
    GlobalSearchComponent,
    HeadMarkComponent,
    LoadFailedComponent,
    SpinnerComponent,
    TouchHandlerDirective,
    TranslatePipe,
  ],
  template: `
    <section
      class="sheet"
      appTouchHandler
      [disableDefaultCtxMenu]="false"
      (onLeftSwipe)="triggerSidebars(true)"
      (onRightSwipe)="triggerSidebars(false)"
    >
      <header>
        <app-head-mark icon="search" />
        <h1>{{ 'dashboard.sidebar.globalSearch.title' | translate }}</h1>
      </header>
      @if (!reference()) {
        <app-global-search [chat]="null" />
      } @else if (lookup.isLoading()) {
        <app-spinner />
      } @else if (chat(); as found) {
        <app-global-search [chat]="found" (back)="open(found)" />
      } @else {
        <app-load-failed text="dashboard.chatPage.chatMessages.loadFailed" (retry)="lookup.reload()" />
      }
    </section>
  `,
  styles: `
    :host {
      display: flex;
      min-width: 0;
      min-height: 0;
    }

    .sheet {
      flex: 1;
      flex-direction: column;
    }

    header {
      flex: none;
      display: flex;
      align-items: center;
      gap: var(--space-3);
      height: 60px;
      padding-inline: var(--space-4);
      border-block-end: 1px solid var(--line);
    }

    h1 {
      font: var(--type-heading);
    }

    app-spinner {
      margin: auto;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SearchPageComponent {
  private readonly router = inject(Router);
  private readonly chats = inject(ChatService);
  private readonly panes = inject(ResponsiveWebAppService);

  /**
   * The route emits its parameters at once on subscription, so `requireSync` holds and the signal
   * is never undefined.
   */
  private readonly params = toSignal(inject(ActivatedRoute).paramMap, { requireSync: true });
  /**
   * Both parts are needed; an address with just one of them counts as naming no chat.
   */
  protected readonly reference = computed(() => {
    const [type, id] = [this.params().get('chatType'), this.params().get('chatId')];
    return type && id ? { type: type as ChatTypeEnum, id } : undefined;
  });
  /**
   * While `reference` is undefined, the resource stays idle and the loader isn't called. Another
   * address gives a new reference and so a new lookup.
   */
  protected readonly lookup = resource({
    params: this.reference,
    loader: ({ params }) => this.chats.forceFindChat(params.id, params.type),
  });
  /**
   * The lookup can end without a `Chat`. Such an answer becomes null here, which leads the
   * template to the retry panel instead of a search.
   */
  protected readonly chat = computed(() => {
    const found = this.lookup.value();
    return found instanceof Chat ? found : null;
  });

  constructor() {
    const quotes = inject(QuotedMessagesService);
    // This component doesn't provide the service itself, so quotes gathered for the hits could
    // outlast the page if they were not cleared. It is injected beforehand because `inject` can't
    // be called in the destroy callback.
    inject(DestroyRef).onDestroy(() => quotes.clear());
  }

  protected open(chat: Chat): void {
    void this.router.navigate(chatLink(chat));
  }

  /** A swipe closes the bar that it moves towards, or else opens the opposite one. */
  protected triggerSidebars(leftSwipe: boolean): void {
    // With the navigation bar open, a first left swipe only closes it, and a second one opens the
    // right side bar. A right swipe does the same with the roles exchanged, so one swipe changes
    // one bar.
    const { showNavigationbar$, showRightSidebar$ } = this.panes;
    const [closed$, opened$] = leftSwipe
      ? [showNavigationbar$, showRightSidebar$]
      : [showRightSidebar$, showNavigationbar$];
    if (closed$.value) closed$.next(false);
    else opened$.next(true);
  }
}
