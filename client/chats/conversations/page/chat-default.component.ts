/*
 * Fills the space beside the chat list with a picture and ways into a chat, and turns swipes into
 * changes of the visible panes. Creating it clears the active chat. The buttons use the dialogs
 * that the list offers through the chat page, so this component works only somewhere below that
 * page. Swipes arrive through the host directive, and the pane service holds the state that
 * decides what a swipe to the right does.
 */
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ChatTypeEnum } from '@core/models/chats/chat';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { ChatService } from '@messaging/chats/chat.service';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatPageComponent } from './chat-page.component';

/** What stands beside the list while no chat is open. */
@Component({
  selector: 'app-chat-default',
  hostDirectives: [TouchHandlerDirective],
  imports: [ButtonComponent, TranslatePipe],
  template: `
    <img alt="" [src]="picture()" />
    <h1>{{ 'dashboard.chats.title' | translate }}</h1>
    <p>{{ 'dashboard.chats.description' | translate }}</p>
    <div class="ways">
      <app-button
        text="dashboard.chats.chatList.createChannelModal.overview.title"
        buttonType="containedButton"
        (clicked)="dialogs()?.browse(types.Channel)"
      />
      @if (dialogs()?.mayCreate(types.Conversation)) {
        <app-button
          text="dashboard.chats.write"
          buttonType="textButton"
          (clicked)="dialogs()?.create(types.Conversation)"
        />
      }
    </div>
  `,
  styles: `
    :host {
      flex: 1;
      display: grid;
      justify-items: center;
      align-content: center;
      padding: var(--space-6);
      overflow: auto;
      text-align: center;
    }

    img {
      width: 280px;
      max-width: 100%;
    }

    h1 {
      margin-block: var(--space-5) var(--space-1);
      font: var(--type-title);
    }

    p {
      max-width: 420px;
      color: var(--text-faint);
      text-wrap: balance;
    }

    .ways {
      display: flex;
      flex-wrap: wrap;
      justify-content: center;
      gap: var(--space-2);
      margin-block-start: var(--space-5);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatDefaultComponent {
  private readonly panes = inject(ResponsiveWebAppService);
  /**
   * A signal that yields undefined while the page has no list yet, which is why the template calls
   * it with optional chaining.
   */
  protected readonly dialogs = inject(ChatPageComponent).dialogs;
  /**
   * Templates cannot reach imports, so the enum is exposed as a field.
   */
  protected readonly types = ChatTypeEnum;
  /**
   * Requires a value at the moment of subscribing and throws otherwise; in return the signal is
   * never undefined.
   */
  private readonly isLight = toSignal(inject(TolvarinService).isLightMode, { requireSync: true });
  protected readonly picture = computed(
    () => `./assets/images/chat-default/chat-default-${this.isLight() ? 'lm' : 'dm'}.svg`,
  );

  constructor() {
    inject(ChatService).setActiveChat(null);
    const swipes = inject(TouchHandlerDirective);
    swipes.onLeftSwipe.subscribe(() => this.showSidebar(true));
    // Steps back one pane at a time. After a swipe to the left the navigation bar is hidden, so
    // the first swipe to the right closes the sidebar and brings the bar back; a second one finds
    // the bar shown and opens the chat list.
    swipes.onRightSwipe.subscribe(() => {
      if (this.panes.showNavigationbar$.value) this.panes.setShowChatlist(true);
      else this.showSidebar(false);
    });
  }

  /** A phone shows either the right sidebar or the navigation bar beside this. */
  private showSidebar(isShown: boolean): void {
    // Both flags have to change together: the swipe handler takes a hidden navigation bar to mean
    // that the sidebar is open.
    this.panes.setShowRightSidebar(isShown);
    this.panes.setShowNavigationbar(!isShown);
  }
}
