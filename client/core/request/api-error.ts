export interface ServerStatus {
  value?: string;
  short_message?: string;
  message?: string;
}

/** The text for an unanswered change. It may have been made: a second attempt could create the same thing twice. */
export const NO_ANSWER = 'globalError.NoAnswer.message';

/** What a server call yields in place of data. Without any member the server was never heard, or not believed. */
export class ApiError {
  data: any = null;
  message?: string;
  shortMessage?: string;
  status?: string;
  /** The server no longer knows this session; the client is on its way to the logout page. */
  sessionEnded = false;
  /** Keeps records that happen to have the same members from passing as an error. */
  protected readonly kind = 'ApiError';

  /** Neither accepted nor refused, so what was asked may have been done. */
  get isUnanswered(): boolean {
    return !this.shortMessage && !this.sessionEnded && (!this.status || this.status === 'OK');
  }

  /** The key of the text that tells of it: `refusal`, unless it is unknown whether the server refused. */
  textOr(refusal: string): string {
    return this.isUnanswered ? NO_ANSWER : refusal;
  }

  deserialize(status?: ServerStatus | null): this {
    if (status?.message) this.message = status.message;
    if (status?.short_message) this.shortMessage = status.short_message;
    if (status?.value) this.status = status.value;
    return this;
  }
}

/** For reading a payload: a member without which the answer is a failure, so that the call yields an `ApiError`. */
export function required<T>(member: T | null | undefined): T {
  if (member === null || member === undefined) throw new ApiError();
  return member;
}

export const isUnanswered = (answer: unknown): boolean => answer instanceof ApiError && answer.isUnanswered;
