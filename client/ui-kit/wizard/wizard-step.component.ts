/*
 * Shows its content while the wizard's service names it the active step, and hides its host
 * otherwise. When a hidden step becomes active, an effect after rendering rescues a lost focus and
 * scrolls the top of the wizard into view.
 */
import { afterRenderEffect, ChangeDetectionStrategy, Component, ElementRef, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';

import { WizardStepBaseDirective } from './wizard.directives';
import { WizardService } from './wizard.service';

@Component({
  selector: 'app-wizard-step',
  template: '@if (isActive()) { <ng-content /> }',
  styles: `
    :host(:not([hidden])) {
      display: block;
      flex: 1;
      min-height: 0;
      overflow: auto;
      /* Room for the focus ring of what reaches to the edge. */
      margin-inline: calc(-1 * var(--space-1));
      padding-inline: var(--space-1);
      outline: none;
      scrollbar-width: thin;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { role: 'group', tabindex: '-1', '[hidden]': '!isActive()', '[attr.aria-label]': 'stepTitle()' },
})
export class WizardStepComponent extends WizardStepBaseDirective {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly active$ = inject(WizardService).isActive(this);
  protected readonly isActive = toSignal(this.active$);

  constructor() {
    super();
    // A step that is active at the effect's first run therefore takes no focus and scrolls
    // nothing.
    let wasHidden = false;
    afterRenderEffect(() => {
      // The button that led here has gone with its step, and the focus with it.
      const focused = document.activeElement;
      // A focus that rests elsewhere, such as on a button outside the steps, is left alone.
      const isFocusLost = focused === document.body || focused?.matches('app-wizard-step[hidden]');
      if (this.isActive() && wasHidden && isFocusLost) {
        const search = this.element.querySelector<HTMLElement>('[role="searchbox"]');
        // The host can take the focus by script because of its tabindex of -1.
        (search ?? this.element).focus({ preventScroll: true });
      }
      // In a low window the dialog around the steps scrolls, too.
      if (this.isActive() && wasHidden)
        this.element.parentElement?.firstElementChild?.scrollIntoView({ block: 'nearest' });
      // Set last, as both checks above need the state of the previous run.
      wasHidden = !this.isActive();
    });
  }
}
