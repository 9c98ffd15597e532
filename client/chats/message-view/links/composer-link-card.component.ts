/*
 * Shows a preview card for the first usable link in the editor's document while a message is being
 * written. The document is reduced to a link, and a link that stays unchanged for the typing pause
 * is looked up through LinkPreviewService. The answer is kept together with its link, and the card
 * appears only while that link is still the current one.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  output,
  signal,
} from '@angular/core';
import { readDocument } from '@core/models/chats/editor-document';
import type { LinkPreview } from '@core/models/chats/message';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { LinkCardComponent } from './link-card.component';
import { LinkPreviewService } from './link-preview.service';

const TYPING_PAUSE_MS = 500;

/** The preview of the first link in the text that is being written. */
@Component({
  selector: 'app-composer-link-card',
  imports: [IconButtonComponent, LinkCardComponent],
  template: `
    @if (linkDetails(); as link) {
      <div>
        <app-link-card [link]="link" />
        <app-icon-button
          hoverText="dashboard.chats.chat.chatInput.removeLinkPreview"
          icon="close"
          (clicked)="close.emit()"
        />
      </div>
    }
  `,
  styles: `
    :host {
      display: block;
    }

    div {
      --card: transparent;
      --target: 36px;
      display: grid;
      grid-template-columns: minmax(0, 1fr) auto;
      align-items: center;
      margin: var(--space-1) var(--space-1) 0;
      border-radius: var(--radius-m);
      background: var(--sunken);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ComposerLinkCardComponent {
  /** The editor's document. */
  readonly content = input.required<string>();
  /** The user wants this message sent without previews. */
  readonly close = output<void>();
  private readonly previews = inject(LinkPreviewService);

  /**
   * Yields the same string while other words are typed, so the effect below does not run again and
   * the pause is not restarted.
   */
  private readonly url = computed(() => {
    if (!this.previews.isLinkPreviewAllowedAndTurnedOn()) return undefined;
    const runs = readDocument(this.content())?.ops ?? [];
    // An embed, whose insert is not a string, becomes a space; otherwise the text on both sides of
    // it would join into one link.
    return this.previews.getLinkFromInput(
      runs.map(({ insert }) => (typeof insert === 'string' ? insert : ' ')).join(''),
    );
  });
  private readonly found = signal<{ url: string; details: LinkPreview } | null>(null);
  /** An answer for a link that has left the text is never shown. */
  protected readonly linkDetails = computed(() => {
    const found = this.found();
    return found && found.url === this.url() ? found.details : null;
  });

  constructor() {
    // Changing or removing the link cancels a lookup that is still waiting. One already under way
    // goes on, which is why lookUp compares the link again.
    effect((onCleanup) => {
      const url = this.url();
      if (!url) return;
      const timer = setTimeout(() => void this.lookUp(url), TYPING_PAUSE_MS);
      onCleanup(() => clearTimeout(timer));
    });
  }

  private async lookUp(url: string): Promise<void> {
    // The service rejects when a link has no details; that simply means no card.
    const details = await this.previews.getLinkDetails(url).catch(() => null);
    if (details && url === this.url()) this.found.set({ url, details });
  }
}
