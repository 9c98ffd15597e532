import { Directive, input } from '@angular/core';

/**
 * Refuses typing in the fields inside while their values are being sent, so that the next step works with what the user
 * sees. Unlike disabled fields, they keep the focus.
 */
@Directive({ selector: '[appHoldTyping]', host: { '(beforeinput)': 'hold($event)' } })
export class HoldTypingDirective {
  /** A signal, so that it holds at once and not from the next drawing on. */
  readonly appHoldTyping = input.required<() => boolean>();

  protected hold(event: Event): void {
    if (this.appHoldTyping()()) event.preventDefault();
  }
}
