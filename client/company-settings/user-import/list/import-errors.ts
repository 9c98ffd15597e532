/*
 * Turns a server's refusal into one of a fixed set of codes, and a code into the key of its
 * translated message.
 */
import type { ApiError } from '@core/request/api-error';

/**
 * The values serve twice, as expected short messages and as endings of translation keys.
 */
export enum UserImportErrorCode {
  Unknown = 'unknown',
  NoPermission = 'no_permission',
  MissingValues = 'missing_values',
  InvalidValues = 'invalid_values',
  UserLimitReached = 'userlimit_reached',
  Parsing = 'parsing',
  Encoding = 'encoding',
  Unreadable = 'unreadable',
  WrongFormat = 'wrongFormat',
  NoValidUser = 'noValidUser',
  Timeout = 'timeout',
  PlanRunning = 'planRunning',
}

export const errorCodeOf = ({ shortMessage }: ApiError): UserImportErrorCode =>
  Object.values(UserImportErrorCode).find((code: string) => code === shortMessage) ??
  UserImportErrorCode.Unknown;

export const errorTextOf = (code: UserImportErrorCode) =>
  `dashboard.companySettings.user.wizard.error.${code}` as const;
