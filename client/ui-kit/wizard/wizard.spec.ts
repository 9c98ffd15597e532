/*
 * Drives the wizard and the tabs with real key presses in a browser, both hosted by one small page
 * component. The first test changes the steps while the wizard is on screen and then walks through
 * them; the second runs twice, with and without a tab marked from the start. Each waits for the
 * fixture to become stable before it reads the DOM.
 */
import { ChangeDetectionStrategy, Component, signal, viewChild } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { provideTranslateService } from '@ngx-translate/core';
import { userEvent } from 'vitest/browser';

import { TabItemComponent, TabsComponent } from '../tabs/tabs.component';
import { WizardStepComponent } from './wizard-step.component';
import { WizardComponent } from './wizard.component';
import { WizardNextDirective, WizardPreviousDirective } from './wizard.directives';

@Component({
  imports: [
    TabItemComponent,
    TabsComponent,
    WizardComponent,
    WizardNextDirective,
    WizardPreviousDirective,
    WizardStepComponent,
  ],
  template: `
    <app-wizard>
      @for (step of steps(); track step) {
        <app-wizard-step [stepTitle]="step">
          <button appWizardNext>{{ step }}</button><button appWizardPrevious>back</button>
        </app-wizard-step>
      }
    </app-wizard>
    <app-tabs>
      <app-tab-item label="1">first</app-tab-item>
      <app-tab-item label="2" [(active)]="isSecondActive">second</app-tab-item>
    </app-tabs>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class PagesComponent {
  /**
   * Starts without `b`, so that the test can insert a step between two existing ones.
   */
  readonly steps = signal(['a', 'c']);
  readonly isSecondActive = signal(false);
  readonly wizard = viewChild.required(WizardComponent);
}

beforeEach(() => TestBed.configureTestingModule({ providers: [provideTranslateService()] }));

it('walks through steps that come and go, and takes the focus along', async () => {
  const fixture = TestBed.createComponent(PagesComponent);
  const all = (selector: string): HTMLElement[] => [...fixture.nativeElement.querySelectorAll(selector)];
  // Returns the labels of all next buttons in the DOM, so a result with one entry also shows that
  // a single step is rendered.
  const press = async (keys: string) => {
    await userEvent.keyboard(keys);
    await fixture.whenStable();
    return all('[appWizardNext]').map((button) => button.textContent);
  };
  await fixture.whenStable();
  fixture.componentInstance.steps.set(['a', 'b', 'c']);
  await fixture.whenStable();
  fixture.componentInstance.wizard().updateWizardSteps();

  all('[appWizardNext]')[0].focus();
  expect(await press('{Enter}')).toEqual(['b']);
  expect(all('app-wizard-navigation-item').map((mark) => mark.className)).toEqual(['finished', 'active', '']);
  // One Tab is enough to reach the next button of `b`, because the focus has moved along with the
  // step.
  expect(await press('{Tab}{Enter}')).toEqual(['c']);
  // On the last step the next button changes nothing: index 3 is outside 0 to 2.
  expect(await press('{Tab}{Enter}')).toEqual(['c']);
  // The focus is still on that button, so Tab now reaches the back button.
  expect(await press('{Tab}{Enter}')).toEqual(['b']);
});

it.each([false, true])(
  'starts on the marked tab, else on the first, and switches by keyboard',
  async (isMarked) => {
    const fixture = TestBed.createComponent(PagesComponent);
    const { isSecondActive } = fixture.componentInstance;
    const shown = () => fixture.nativeElement.querySelector('app-tab-item:not([hidden])').textContent;
    isSecondActive.set(isMarked);
    await fixture.whenStable();
    expect(shown()).toBe(isMarked ? 'second' : 'first');

    fixture.nativeElement.querySelector('[aria-selected="true"]').focus();
    // From the second of two tabs, the right arrow wraps around to the first.
    await userEvent.keyboard('{ArrowRight}{Enter}');
    await fixture.whenStable();
    // The signal is compared too, since the two-way binding has to write the switch back to the
    // page.
    expect([shown(), isSecondActive()]).toEqual([isMarked ? 'first' : 'second', !isMarked]);
  },
);
