import type { Question } from './confirm-dialog.component';

/** Asked before something half-written goes away. */
export const LOSES_TEXT: Question = {
  title: 'unsavedChanges.title',
  message: 'unsavedChanges.message',
  confirm: 'unsavedChanges.discard',
  danger: true,
};

/** What wraps a form with its dialog. The dialog leaves to it whether it may close. */
export abstract class FormCare {
  abstract onInput(event: Event): void;
  /** Calls `close` at once, or when the user agrees to lose what they have typed. What is being saved stays. */
  abstract leave(close: () => void): void;
}
