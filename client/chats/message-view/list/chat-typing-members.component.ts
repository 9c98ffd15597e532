/*
 * Turns the members that come in as an input into one line of text, followed by three animated
 * dots. `shortenNames` builds the names inside a computed signal, and the template adds the
 * translated verb, singular for exactly one member. With an empty list the template draws nothing,
 * and only the host's fixed height remains.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { User } from '@core/models/people/user';
import { TolvarinService } from '@core/session/tolvarin.service';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';

const TEXTS = 'dashboard.chats.chat.chatTyping.';

/** Who is typing, in a line that keeps its room while nobody does. */
@Component({
  selector: 'app-chat-typing-members',
  imports: [TranslatePipe],
  template: `
    @if (members().length) {
      <span class="cut">
        <b
          ><bdi>{{ shortednedNames() }}</bdi></b
        >
        {{
          (members().length === 1
            ? 'dashboard.chats.chat.chatTyping.isTyping'
            : 'dashboard.chats.chat.chatTyping.areTyping'
          ) | translate
        }}
      </span>
      <i></i><i></i><i></i>
    }
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: 3px;
      height: 20px;
      padding-inline: 64px;
      color: var(--text-faint);
      font: var(--type-meta);
    }

    :host-context(.narrow) {
      padding-inline: 52px;
    }

    span {
      margin-inline-end: 4px;
    }

    b {
      color: var(--text-soft);
      font-weight: 700;
    }

    i {
      flex: none;
      width: 4px;
      height: 4px;
      border-radius: 2px;
      background: currentColor;
      animation: hop 1.2s -1.1s infinite;
    }

    i:nth-of-type(2) {
      animation-delay: -0.9s;
    }

    i:nth-of-type(3) {
      animation-delay: -0.7s;
    }

    @media (prefers-reduced-motion: reduce) {
      i {
        animation: none;
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { 'aria-live': 'polite' },
})
export class ChatTypingMembersComponent {
  readonly members = input.required<readonly User[]>();
  private readonly translate = inject(TranslateService);
  private readonly language = toSignal(inject(TolvarinService).userLanguage$);

  protected readonly shortednedNames = computed(() => {
    // Read only to register the dependency: `instant` in `shortenNames` is no signal read, so
    // without this line the computed would keep the words of the former language until the members
    // change.
    this.language();
    return this.shortenNames(this.members());
  });

  /**
   * Only the first member is named, so the order of the list matters. Ana Silva alone gives "Ana
   * Silva"; with two more, in English, "Ana S. and 2 others".
   */
  shortenNames(members: readonly User[]): string {
    const [first, ...others] = members;
    if (!first) return '';
    const { firstName, lastName } = first;
    if (!others.length) return `${firstName} ${lastName}`.trim();
    // Spreading splits by code points, so a first letter outside the basic plane is not cut in
    // half. An empty last name adds neither space nor dot.
    const initial = lastName && ` ${[...lastName][0]}.`;
    const word = (name: string) => this.translate.instant(TEXTS + name) as string;
    return `${firstName}${initial} ${word('and')} ${others.length} ${word(others.length > 1 ? 'others' : 'other')}`;
  }
}
