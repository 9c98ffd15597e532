import { ChangeDetectionStrategy, Component, inject, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { provideRouter } from '@angular/router';
import { provideTranslateService } from '@ngx-translate/core';
import { page, userEvent } from 'vitest/browser';

import { LabelInputComponent } from '../controls/label-input.component';
import { SearchInputComponent } from '../controls/search-input.component';
import { DateTimePickerComponent } from '../date-time/date-time-picker.component';
import { DIALOG_PARTS } from './dialog-parts';
import { FormCare } from './form-care';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [DIALOG_PARTS, DateTimePickerComponent, LabelInputComponent, SearchInputComponent],
  template: `
    <app-search-input [isForChoice]="true" _searchTerm="somebody" />
    <app-modal>
      <app-modal-content>
        <app-date-time-picker [defaultValue]="date" />
        <app-label-input label="Name" (enter)="pressed.push('Enter')" />
      </app-modal-content>
      <app-modal-footer>
        <app-button text="Back" buttonType="textButton" (clicked)="pressed.push('Back')" />
        <app-button text="Save" buttonType="containedButton" (clicked)="pressed.push('Save')" />
      </app-modal-footer>
    </app-modal>
  `,
})
class FormComponent {
  readonly date = new Date(2026, 9, 15, 16, 30);
  readonly pressed: string[] = [];
  readonly edits = [signal(false), signal(false)];

  constructor() {
    for (const edit of this.edits) inject(FormCare).askWhile(edit);
  }
}

async function setUp() {
  TestBed.configureTestingModule({ providers: [provideTranslateService(), provideRouter([])] });
  const fixture = TestBed.createComponent(FormComponent);
  await fixture.whenStable();
  return { ...fixture.componentInstance, fixture };
}

it('saves a dialog only with all its fields finished, and lets the user go back at any time', async () => {
  const { pressed } = await setUp();
  const button = (name: string) => page.getByRole('button', { name });
  // The calendar of a field to be mended may cover them.
  const pressAll = async () => {
    for (const name of ['Back', 'Save']) (button(name).element() as HTMLElement).click();
    (page.getByLabelText('Name').element() as HTMLElement).focus();
    await userEvent.keyboard('{Enter}');
    return pressed.splice(0);
  };
  expect(await pressAll()).toEqual(['Back', 'Save', 'Enter']);
  const date = page.getByRole('combobox');
  await date.fill('soon');
  await userEvent.keyboard('{Enter}');
  expect(await pressAll()).toEqual(['Back']);
  await expect.element(date).toHaveFocus();
  await date.fill('12/24/2026, 18:30');
  await button('owlDateTime.setBtnLabel').click();
  expect(await pressAll()).toEqual(['Back', 'Save', 'Enter']);
});

it('asks for each part of a page that is edited in place', async () => {
  const { edits, fixture } = await setUp();
  const mayLeave = () => dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(mayLeave()).toBe(true);
  for (const edit of edits) {
    edit.set(true);
    expect(mayLeave()).toBe(false);
    edit.set(false);
  }
  edits[0].set(true);
  fixture.destroy();
  expect(mayLeave()).toBe(true);
});
