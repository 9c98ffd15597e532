import type { TranslateService } from '@ngx-translate/core';

let stored: TranslateService | undefined;

/** The translations for models, which cannot inject. The application stores its service here once, at its start. */
export function sharedTranslateService(service?: TranslateService): TranslateService | undefined {
  if (service) stored = service;
  return stored;
}

export const deletedUserName = (): string => {
  const key = 'shared.models.member.deletedUser.name';
  return (stored?.instant(key) as string | undefined) ?? key;
};
