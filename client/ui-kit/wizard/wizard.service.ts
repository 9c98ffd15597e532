/*
 * Keeps an ordered list of steps and a current index in two subjects and republishes both as
 * observables. Steps come in from outside through `updateWizardSteps`, while all moves end in
 * `goToIndex`, whose bounds check keeps `next` on the last step from leaving the list.
 */
import { Injectable } from '@angular/core';
import { BehaviorSubject, map, type Observable } from 'rxjs';

import type { WizardStepBaseDirective } from './wizard.directives';

/** The steps of one wizard and the place in them. Each wizard provides its own. */
@Injectable()
export class WizardService {
  private readonly steps = new BehaviorSubject<readonly WizardStepBaseDirective[]>([]);
  private readonly index = new BehaviorSubject(0);
  readonly wizardSteps$ = this.steps.asObservable();
  readonly currentIndex$ = this.index.asObservable();

  get wizardSteps(): readonly WizardStepBaseDirective[] {
    return this.steps.value;
  }

  get currentIndex(): number {
    return this.index.value;
  }

  updateWizardSteps(steps: readonly WizardStepBaseDirective[]): void {
    this.steps.next(steps);
  }

  next(): void {
    this.goToIndex(this.currentIndex + 1);
  }

  previous(): void {
    this.goToIndex(this.currentIndex - 1);
  }

  goToStep(step: WizardStepBaseDirective): void {
    // A step that is not in the list gives -1, which `goToIndex` ignores.
    this.goToIndex(this.wizardSteps.indexOf(step));
  }

  /** A place outside the list is ignored. */
  goToIndex(index: number): void {
    if (index >= 0 && index < this.wizardSteps.length) this.index.next(index);
  }

  isActive(step: WizardStepBaseDirective): Observable<boolean> {
    // The step's position is looked up at each emission, so steps inserted before it are counted.
    return this.currentIndex$.pipe(map((index) => this.wizardSteps.indexOf(step) === index));
  }
}
