import { Injectable, inject } from '@angular/core';
import { escapeHtml } from '@base/text/escape-html';
import { TranslateService } from '@ngx-translate/core';
import { BehaviorSubject, firstValueFrom, Observable } from 'rxjs';
import { DialogActions, DialogMessage, DialogMessageKind, ErrorMessageReaction } from './dialog-message';
import { GlobalErrorKey } from './global-error-key';
import type { ApiError } from '../request/api-error';

export { DialogMessageKind, ErrorMessageReaction } from './dialog-message';
export { GlobalErrorKey } from './global-error-key';

export type TextParameters = Readonly<Record<string, unknown>>;

const toastTime = 3000;
const noActions: DialogActions = new Map();

/**
 * Asks or tells the user something from anywhere in the client. Messages wait in a queue and are displayed one at a
 * time. A message exists once its stream is subscribed; the stream yields the user's choice and ends.
 */
@Injectable({ providedIn: 'root' })
export class GlobalDialogMessageService {
  private readonly translate = inject(TranslateService);

  /** The message to display; no value: nothing. */
  readonly $dialogMessageToDisplay = new BehaviorSubject<DialogMessage | undefined>(undefined);
  readonly toggleValue$ = new BehaviorSubject(true);
  private readonly messageQueue: DialogMessage[] = [];
  private first?: DialogMessage;

  showMessage(
    kind: DialogMessageKind,
    title: string,
    message: string,
    actions: DialogActions,
  ): Observable<ErrorMessageReaction> {
    return this.ask({ kind, title, message, actions });
  }

  /** Title and markup by their keys; finished texts pass unchanged. The title is shown as text, so its names stay as they are. */
  showMessageWithHtml(
    kind: DialogMessageKind,
    titleKey: string,
    htmlKey: string,
    parameters: TextParameters | undefined,
    actions: DialogActions,
  ): Observable<ErrorMessageReaction> {
    const title = this.text(titleKey, parameters);
    return this.ask({ kind, title, safeHtml: this.text(htmlKey, escapeValues(parameters)), actions });
  }

  /** Something that the user only acknowledges; resolves once they have. All texts are translation keys. */
  async showNotice(
    kind: DialogMessageKind,
    titleKey: string,
    messageKey: string,
    parameters?: TextParameters,
    buttonKey = 'globalError.action.Ok',
  ): Promise<void> {
    const actions = new Map([[ErrorMessageReaction.Ok, this.text(buttonKey)]]);
    const [title, message] = [titleKey, messageKey].map((key) => this.text(key, parameters));
    await firstValueFrom(this.showMessage(kind, title, message, actions));
  }

  /**
   * Warns of what only the user can decide about, and answers whether they continue. Texts as in `showMessageWithHtml`.
   * They may be writing again when it opens.
   */
  async askToContinue(titleKey: string, htmlKey: string, parameters?: TextParameters): Promise<boolean> {
    const { Continue, Cancel } = ErrorMessageReaction;
    const answer$ = this.ask({
      kind: DialogMessageKind.warning,
      title: this.text(titleKey, parameters),
      safeHtml: this.text(htmlKey, escapeValues(parameters)),
      actions: this.buttons([Continue, Cancel]),
      opensByItself: true,
    });
    return (await firstValueFrom(answer$, { defaultValue: Cancel })) === Continue;
  }

  showErrorWithReaction(
    key: GlobalErrorKey,
    parameters?: TextParameters,
    opensByItself = false,
  ): Observable<ErrorMessageReaction> {
    return this.ask({ ...this.errorDialog(key, [ErrorMessageReaction.Ok], parameters), opensByItself });
  }

  showErrorWithCustomReactions(
    key: GlobalErrorKey,
    reactions: readonly ErrorMessageReaction[],
  ): Observable<ErrorMessageReaction> {
    return this.ask(this.errorDialog(key, reactions));
  }

  showError(key: GlobalErrorKey, parameters?: TextParameters, opensByItself?: boolean): void {
    this.showErrorWithReaction(key, parameters, opensByItself).subscribe();
  }

  /** For a change: `refusal`, unless it is unknown whether the server refused. */
  showFailure(failure: ApiError, refusal: GlobalErrorKey): void {
    this.showError(failure.isUnanswered ? GlobalErrorKey.NoAnswer : refusal);
  }

  showToast(
    kind: DialogMessageKind,
    message: string,
    buttonLabel?: string,
    duration = toastTime,
  ): Observable<ErrorMessageReaction> {
    const actions = buttonLabel ? new Map([[ErrorMessageReaction.Ok, buttonLabel]]) : noActions;
    return this.showToastWithActions(kind, message, actions, duration);
  }

  showToastWithActions(
    kind: DialogMessageKind,
    message: string,
    actions: DialogActions,
    duration = toastTime,
  ): Observable<ErrorMessageReaction> {
    return this.ask({ displayType: 'toast', dispDuration: duration, kind, message, actions });
  }

  /** A toast by its keys, shown as text like any other. */
  showToastWithHtml(
    kind: DialogMessageKind,
    messageKey: string,
    parameters?: TextParameters,
    buttonLabelKey?: string,
    duration = toastTime,
  ): Observable<ErrorMessageReaction> {
    const message = this.text(messageKey, parameters);
    return this.showToast(kind, message, buttonLabelKey && this.text(buttonLabelKey), duration);
  }

  showToastError(key: GlobalErrorKey, parameters?: TextParameters): void {
    this.showToast(DialogMessageKind.error, this.text(`globalError.${key}.title`, parameters)).subscribe();
  }

  /** Like `showFailure`, mostly for a change that the screen has no words of its own for. */
  showToastFailure(failure: ApiError, refusal = GlobalErrorKey.GeneralRequestError): void {
    const text = failure.textOr(`globalError.${refusal}.title`);
    this.showToastWithHtml(DialogMessageKind.error, text).subscribe();
  }

  /** Called by the display when the user chose, or when a message closed by itself. */
  react(reaction = ErrorMessageReaction.Ok): void {
    const answered = this.first;
    if (!answered) return;
    // Cleared before the answer: a subscriber may ask the next question at once.
    this.first = undefined;
    answered.subscriber.next(reaction);
    answered.subscriber.complete();
    this.showFirstError();
  }

  setToggleValue(value: boolean): void {
    this.toggleValue$.next(value);
  }

  private errorDialog(
    key: GlobalErrorKey,
    reactions: readonly ErrorMessageReaction[],
    parameters?: TextParameters,
  ) {
    return {
      kind: DialogMessageKind.error,
      title: this.text(`globalError.${key}.title`, parameters),
      message: this.text(`globalError.${key}.message`, parameters),
      actions: this.buttons(reactions),
    };
  }

  private buttons(reactions: readonly ErrorMessageReaction[]): DialogActions {
    return new Map(reactions.map((reaction) => [reaction, this.text(`globalError.action.${reaction}`)]));
  }

  private ask(
    message: Partial<DialogMessage> & Pick<DialogMessage, 'kind' | 'actions'>,
  ): Observable<ErrorMessageReaction> {
    return new Observable((subscriber) => {
      this.messageQueue.push({ displayType: 'modal', dispDuration: -1, ...message, subscriber });
      this.showFirstError();
    });
  }

  private showFirstError(): void {
    if (this.first) return;
    this.first = this.messageQueue.shift();
    this.$dialogMessageToDisplay.next(this.first);
  }

  private text(key: string, parameters?: TextParameters): string {
    return key ? (this.translate.instant(key, parameters) as string) : '';
  }
}

function escapeValues(parameters: TextParameters = {}): TextParameters {
  return Object.fromEntries(
    Object.entries(parameters).map(([name, value]) => [name, escapeHtml(value ?? '')]),
  );
}
