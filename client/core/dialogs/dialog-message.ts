import type { Subscriber } from 'rxjs';

/** The buttons of a message, and what its stream answers. */
export enum ErrorMessageReaction {
  Ok = 'Ok',
  Cancel = 'Cancel',
  Decline = 'Decline',
  Delete = 'Delete',
  Destruct = 'Destruct',
  /** Also the answer of a message that closed by itself. */
  Other = 'Other',
  Retry = 'Retry',
  Continue = 'Continue',
  /** No button but a switch inside the dialog, read from `toggleValue$`. */
  Toggle = 'Toggle',
}

export enum DialogMessageKind {
  success,
  info,
  error,
  warning,
  dialog,
}

/** Button labels in the order of their making; a reaction without entry has no button. */
export type DialogActions = ReadonlyMap<ErrorMessageReaction, string>;

export interface DialogMessage {
  subscriber: Subscriber<ErrorMessageReaction>;
  displayType: 'modal' | 'toast';
  /** Milliseconds; -1: stays until the user reacts. */
  dispDuration: number;
  kind: DialogMessageKind;
  title?: string;
  message?: string;
  /** Markup, shown in place of `message`. It passes the page's sanitiser like any other. */
  safeHtml?: string;
  actions: DialogActions;
  /** No click of the user opens it, so it takes the focus from no text field. */
  opensByItself?: boolean;
}
