import { Directive, afterRenderEffect, computed, input, output } from '@angular/core';
import { escapeHtml } from '@base/text/escape-html';
import { linkifyString } from '@base/text/linkify';
import type { MessageMetaInfo } from '@core/models/message';

/** Shows the text of a message in its element. Whatever others wrote is shown, never run. */
@Directive({
  selector: '[appChatMessageText]',
  host: { '[innerHTML]': 'html()' },
})
export class ChatMessageTextDirective {
  readonly text = input.required<string>({ alias: 'appChatMessageText' });
  readonly highlightedText = input('');
  readonly metaInfo = input<MessageMetaInfo | null>();
  readonly ownMessage = input(false);
  readonly showBigEmoji = input(false);
  readonly rendered = output<void>();

  protected readonly html = computed(() => linkifyString(escapeHtml(this.text())));

  constructor() {
    afterRenderEffect(() => {
      this.html();
      this.rendered.emit();
    });
  }
}
