/*
 * Turns the outcome of the signature check into a title and a description. `injectKeySignature`
 * supplies undefined, null or a result. A result passes through `verdictOf` into the translation
 * keys of `texts`, and until there is one the template shows a spinner. On null an effect leads
 * back to the chat info panel.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  untracked,
} from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import {
  type ChatKeySignatureResult,
  KeySignatureFailureReasons,
  KeySignatureStatusEnum,
} from '@crypto/encryption-records';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { ChatMessagesSidebarService, ChatSidebarType } from '@messaging/chats/chat-messages-sidebar.service';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatPanelComponent } from '@widgets/chat-panel/chat-panel.component';
import { injectKeySignature } from './key-signature';

/**
 * Yields a part of a translation key, not a text to show. Statuses other than the two named ones
 * fall to `default` and count as invalid.
 */
function verdictOf({ accessKeySignature, keySenderVerified, failureReason }: ChatKeySignatureResult) {
  switch (accessKeySignature) {
    case KeySignatureStatusEnum.Valid:
      return keySenderVerified ? 'validSignatureAndUserVerified' : 'validSignature';
    case KeySignatureStatusEnum.NoSignatureAttached:
      return 'noAttachedSignature';
    default:
      // The dot leads one level deeper into the translations: an expired signature ends up with
      // the title key 'dashboard.chats.sidebar.chatKeySignature.invalidSignature.expired.title'.
      return failureReason === KeySignatureFailureReasons.Expired
        ? 'invalidSignature.expired'
        : 'invalidSignature';
  }
}

/** Explains the result of checking the signature of the chat's key. */
@Component({
  selector: 'app-chat-key-signature',
  imports: [ChatPanelComponent, SpinnerComponent, TranslatePipe],
  template: `
    <app-chat-panel heading="dashboard.chats.sidebar.chatInfo.chatSignature">
      <div>
        @if (texts(); as verdict) {
          <h3>{{ verdict.title | translate }}</h3>
          <p>{{ verdict.description | translate }}</p>
        } @else {
          <app-spinner />
        }
      </div>
    </app-chat-panel>
  `,
  styles: `
    :host {
      display: contents;
    }

    div {
      padding: var(--space-5);
    }

    h3 {
      margin-block-end: var(--space-1);
      font: var(--type-label);
    }

    p {
      color: var(--text-soft);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatKeySignatureComponent {
  readonly chat = input.required<Chat>();

  private readonly signature = injectKeySignature(this.chat);
  protected readonly texts = computed(() => {
    const signature = this.signature();
    if (!signature) return null;
    const verdict = verdictOf(signature);
    return {
      title: `dashboard.chats.sidebar.chatKeySignature.${verdict}.title`,
      description: `dashboard.chats.sidebar.chatKeySignature.${verdict}.desc`,
    };
  });

  constructor() {
    const sidebar = inject(ChatMessagesSidebarService);
    // The strict comparison matters, since undefined only means that the check is still running
    // and must not close the panel. `untracked` keeps signals read inside `setSidebar` from
    // becoming triggers of this effect.
    effect(() => {
      if (this.signature() === null) untracked(() => sidebar.setSidebar(ChatSidebarType.ChatInfo));
    });
  }
}
