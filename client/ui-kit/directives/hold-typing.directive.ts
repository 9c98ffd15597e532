import { Directive, input } from '@angular/core';

/**
 * Keeps the fields inside as they are while what they hold is on its way. Otherwise the next step would go on with a
 * text that the user no longer sees. Unlike disabled fields, they keep the focus.
 */
@Directive({ selector: '[appHoldTyping]', host: { '(beforeinput)': 'hold($event)' } })
export class HoldTypingDirective {
  /** The signal itself, since a fast typist is ahead of the next drawing. */
  readonly appHoldTyping = input.required<() => boolean>();

  protected hold(event: Event): void {
    if (this.appHoldTyping()()) event.preventDefault();
  }
}
