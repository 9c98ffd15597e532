import { inject } from '@angular/core';
import { type Attempt, type LaidEdits, layEdits, type Versions } from '@base/lay-edits';
import { ApiError } from '@core/request/api-error';
import { TranslateService } from '@ngx-translate/core';
import { injectDialogError } from './dialog-error';
import { injectDialogs } from './dialogs';

/**
 * For a form that edits what others may edit, too. It keeps the record with which it opened, reads that record again before
 * it saves, and sends what `layOver` makes of both: the latest record with only the user's own edits in it.
 */
export class SharedEdits<T extends object> {
  private tried?: Attempt<T>;

  constructor(
    /** Whether to replace what somebody else has made of these fields. */
    private readonly mayReplace: (fields: readonly (keyof T)[]) => Promise<boolean>,
    /** Fields that make sense only with each other. */
    private readonly together: readonly (readonly (keyof T)[])[] = [],
  ) {}

  /** Null if somebody else has changed the same, and the user turns back to the form. */
  async layOver(
    versions: Omit<Versions<T>, 'tried'>,
    alsoTogether: readonly (readonly (keyof T)[])[] = [],
  ): Promise<LaidEdits<T> | null> {
    const edits = layEdits({ ...versions, tried: this.tried }, [...this.together, ...alsoTogether]);
    if (edits.disputed.length && !(await this.mayReplace(edits.disputed))) return null;
    this.tried = versions;
    return edits;
  }
}

/** The short message for a record that was there when the form opened, and is no more. */
export const GONE = 'gone';

/** With these, a server refuses a record that is not there. */
const REFUSALS = ['no_permission', 'invalid_value'];

export const gone = (): ApiError => new ApiError().deserialize({ value: 'FAILED', short_message: GONE });

/** For the answer to a question about a record that was there before. */
export const orGone = <R>(answer: R | ApiError): R | ApiError =>
  answer instanceof ApiError && REFUSALS.includes(answer.shortMessage ?? '') ? gone() : answer;

/** The latest record, where the server gives it only in a list. */
export const findLatest = <R extends { id: unknown }>(
  list: readonly R[] | ApiError,
  id: unknown,
): R | ApiError => (list instanceof ApiError ? list : (list.find((record) => record.id === id) ?? gone()));

/** Takes the translation key of each field's name. */
export function injectSharedEdits<T extends object>(
  names: Readonly<Record<keyof T, string>>,
  together?: readonly (readonly (keyof T)[])[],
): SharedEdits<T> {
  const dialogs = injectDialogs();
  const translations = inject(TranslateService);
  const lateError = injectDialogError();
  return new SharedEdits<T>(async (disputed) => {
    // Labels may end with a colon, or the star of a required field.
    const nameOf = (field: keyof T) => String(translations.instant(names[field])).replace(/[\s*:]+$/, '');
    const fields = [...new Set(disputed.map(nameOf))].join(', ');
    const isAgreed = await dialogs.confirm({
      title: 'sharedEdits.title',
      message: 'sharedEdits.message',
      parameters: { fields },
      confirm: 'sharedEdits.replace',
      cancel: 'label.back',
    });
    // Whoever has closed the form meanwhile was not asked.
    if (!isAgreed) lateError.set('sharedEdits.notSaved');
    return isAgreed;
  }, together);
}
