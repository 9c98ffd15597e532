import { Directive, inject, input } from '@angular/core';

import { WizardService } from './wizard.service';

/** Base of a wizard's steps; the row of step marks shows the title. */
@Directive()
export class WizardStepBaseDirective {
  readonly stepTitle = input<string>();
}

@Directive({ selector: '[appWizardNext]', host: { '(click)': 'wizard.next()' } })
export class WizardNextDirective {
  protected readonly wizard = inject(WizardService);
}

@Directive({ selector: '[appWizardPrevious]', host: { '(click)': 'wizard.previous()' } })
export class WizardPreviousDirective {
  protected readonly wizard = inject(WizardService);
}
