import { TestBed } from '@angular/core/testing';
import { TranslateService } from '@ngx-translate/core';
import { ApiError } from '../request/api-error';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from './global-dialog-message.service';

const { Cancel, Continue, Ok, Other, Retry } = ErrorMessageReaction;
let service: GlobalDialogMessageService;

beforeEach(() => {
  const instant = (key: string, parameters?: object) => key + (parameters ? JSON.stringify(parameters) : '');
  TestBed.configureTestingModule({ providers: [{ provide: TranslateService, useValue: { instant } }] });
  service = TestBed.inject(GlobalDialogMessageService);
});

const displayed = () => service.$dialogMessageToDisplay.value?.title;
const show = (title: string) => service.showMessage(DialogMessageKind.info, title, '', new Map([[Ok, 'OK']]));

it('displays one message after the other, in the order of their asking', () => {
  const answers: string[] = [];
  // Nothing is displayed yet, so this returns at once and is not kept as an answer for `first`.
  service.react();
  show('first').subscribe((reaction) => {
    answers.push(`first ${reaction}`);
    // `first` is already cleared here, so this subscription moves the queue on: it appends its own
    // message, and `second`, waiting at the head, is displayed.
    show('asked by the first answer').subscribe();
  });
  const second = show('second');
  second.subscribe({
    next: (reaction) => answers.push(`second ${reaction}`),
    complete: () => answers.push('end'),
  });

  expect(displayed()).toBe('first');
  service.react(Ok);
  expect(displayed()).toBe('second');
  service.react(Cancel);
  expect(answers).toEqual(['first Ok', 'second Cancel', 'end']);
  expect(displayed()).toBe('asked by the first answer');
  service.react();
  expect(service.$dialogMessageToDisplay.value).toBeUndefined();
});

it('builds an error dialog from its key, with the buttons in the order given', () => {
  service.showErrorWithCustomReactions(GlobalErrorKey.GeneralRequestError, [Cancel, Retry]).subscribe();
  expect(service.$dialogMessageToDisplay.value).toMatchObject({
    title: 'globalError.RequestFailed.title',
    message: 'globalError.RequestFailed.message',
    dispDuration: -1,
  });
  // Spread into pairs, so that the order of the buttons counts too.
  expect([...service.$dialogMessageToDisplay.value!.actions]).toEqual([
    [Cancel, 'globalError.action.Cancel'],
    [Retry, 'globalError.action.Retry'],
  ]);
});

it('calls a change failed only if the server has refused it', () => {
  const refusal = new ApiError().deserialize({ value: 'FAILED', short_message: 'no_permission' });
  for (const [failure, text] of [
    [refusal, 'CloudCreateFolderFailed.title'],
    [new ApiError(), 'NoAnswer'],
  ] as const) {
    service.showFailure(failure, GlobalErrorKey.CloudCreateFolderFailed);
    expect(displayed()).toContain(text);
    // Without an answer the toast below would wait in the queue, and the old dialog would still be
    // displayed.
    service.react();
    service.showToastFailure(failure, GlobalErrorKey.CloudCreateFolderFailed);
    expect(service.$dialogMessageToDisplay.value?.message).toContain(text);
    service.react();
  }
});

it('goes on after a warning only when the user says so', async () => {
  for (const reaction of [Continue, Cancel, Other]) {
    // The call runs synchronously up to its `await`, so the message is already displayed when
    // `react` follows.
    const answer = service.askToContinue('title', 'text');
    service.react(reaction);
    expect(await answer).toBe(reaction === Continue);
  }
});

it('escapes what is put into markup, in a copy, but not what is shown as text', () => {
  const parameters = { name: '<b>' };
  // The second round reuses the object: had the first escaped it in place, the title would now
  // contain `&lt;b&gt;`.
  for (let time = 0; time < 2; time++) {
    service.showMessageWithHtml(DialogMessageKind.info, 'title', 'text', parameters, new Map()).subscribe();
    expect(service.$dialogMessageToDisplay.value).toMatchObject({
      title: 'title{"name":"<b>"}',
      safeHtml: 'text{"name":"&lt;b&gt;"}',
    });
    service.react();
  }
});
