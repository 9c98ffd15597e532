import {
  type AfterContentInit,
  ChangeDetectionStrategy,
  Component,
  contentChildren,
  inject,
} from '@angular/core';

import { WizardNavigationComponent } from './wizard-navigation.component';
import { WizardStepComponent } from './wizard-step.component';
import { WizardService } from './wizard.service';

/** Shows one of its `app-wizard-step` children at a time, below a row of step marks. */
@Component({
  selector: 'app-wizard',
  imports: [WizardNavigationComponent],
  template: '<app-wizard-navigation /><ng-content />',
  styles: `
    :host {
      display: flex;
      flex-direction: column;
      height: 100%;
      min-height: 0;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [WizardService],
})
export class WizardComponent implements AfterContentInit {
  private readonly service = inject(WizardService);
  private readonly steps = contentChildren(WizardStepComponent);

  ngAfterContentInit(): void {
    this.updateWizardSteps();
    this.service.goToIndex(0);
  }

  /** A host that shows or hides steps calls this once the change is drawn. */
  updateWizardSteps(): void {
    this.service.updateWizardSteps([...this.steps()]);
  }

  nextStep(): void {
    this.service.next();
  }

  goToStep(step: WizardStepComponent): void {
    this.service.goToStep(step);
  }
}
