import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import {
  ErrorMessageReaction,
  GlobalDialogMessageService,
} from '@core/dialogs/global-dialog-message.service';
import { missingCode$ } from '@core/dialogs/missing-code';
import { provideTranslateService } from '@ngx-translate/core';
import { of } from 'rxjs';
import { page, userEvent } from 'vitest/browser';

import { injectDialogError } from './dialog-error';
import { injectDialogs } from './dialogs';
import { ModalContentComponent } from './modal-slots.component';
import { ModalComponent } from './modal.component';

@Component({
  imports: [ModalComponent, ModalContentComponent],
  template: `<app-modal>
    <app-modal-content
      ><button (click)="closed.emit(name())">{{ name() }}</button></app-modal-content
    >
  </app-modal>`,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class NameDialogComponent {
  readonly name = input('');
  readonly closed = output<string>();
}

@Component({ template: '', changeDetection: ChangeDetectionStrategy.OnPush })
class OwnerComponent {
  readonly dialogs = injectDialogs();
  readonly error = injectDialogError();
}

function setUp() {
  const messages = {
    showToastWithHtml: vi.fn(() => of(ErrorMessageReaction.Ok)),
  };
  TestBed.configureTestingModule({
    providers: [provideTranslateService(), { provide: GlobalDialogMessageService, useValue: messages }],
  });
  const owner = TestBed.createComponent(OwnerComponent);
  return { owner, messages, dialogs: owner.componentInstance.dialogs };
}
const load = async () => NameDialogComponent;
const button = (name: string) => page.getByRole('button', { name, exact: true });

it('opens only the dialog asked for last, yields its result, and tells a failed download', async () => {
  const { dialogs } = setUp();
  const told = vi.fn();
  const subscription = missingCode$.subscribe(told);
  await dialogs.open(() => Promise.reject(new Error('offline')));
  subscription.unsubscribe();
  expect(told).toHaveBeenCalledTimes(1);
  const results = Promise.all([dialogs.open(load, { name: 'Ada' }), dialogs.open(load, { name: 'Ben' })]);
  await button('Ben').click();
  expect(await results).toEqual([undefined, 'Ben']);
  expect(document.querySelector('[role=dialog]')).toBeNull();
});

it('keeps what is typed before its code is there out of the message behind', async () => {
  const { dialogs } = setUp();
  const message = document.body.appendChild(document.createElement('textarea'));
  message.focus();
  for (const isThere of [false, true]) {
    let arrive!: () => void;
    const code = new Promise<void>((resolve) => (arrive = resolve));
    const opened = dialogs.open(() => code.then(() => (isThere ? load() : Promise.reject(new Error()))), {
      name: 'Ada',
    });
    await vi.waitFor(() => expect(document.activeElement).not.toBe(message));
    await userEvent.keyboard('Ada{Enter}');
    arrive();
    if (isThere) await button('Ada').click();
    await opened;
    expect(document.activeElement).toBe(message);
  }
  expect(message.value).toBe('');
  message.remove();
});

it('closes its dialogs with their owner', async () => {
  const { owner, dialogs } = setUp();
  const result = dialogs.open(load, { name: 'Ada' });
  await expect.element(button('Ada')).toBeVisible();
  owner.destroy();
  expect(await result).toBeUndefined();
  expect(document.querySelector('[role=dialog]')).toBeNull();
});

it('keeps a question open until its action has succeeded', async () => {
  const action = vi.fn(() => of(true)).mockReturnValueOnce(of(false));
  const answer = setUp().dialogs.confirm({ message: 'Sure?', confirm: 'Delete', failure: 'Refused', action });
  await button('Delete').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Refused');
  await button('Delete').click();
  expect(await answer).toBe(true);
});

it('tells a failure in the dialog, or in a toast once the dialog is closed', () => {
  const { owner, messages } = setUp();
  const { error } = owner.componentInstance;
  error.set('Refused');
  expect(error()).toBe('Refused');
  expect(messages.showToastWithHtml).not.toHaveBeenCalled();
  owner.destroy();
  for (const text of ['', 'Refused']) error.set(text);
  expect(messages.showToastWithHtml.mock.calls).toEqual([[expect.anything(), 'Refused']]);
});
