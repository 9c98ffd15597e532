import { hash } from 'bcryptjs';
import { refuse } from '../kernel/refusal';
import type { CompanyRecord } from '../people/tables';

export interface PasswordRules {
  pw_restrictions?: boolean;
  pw_min_length?: number;
  pw_uppercase_lowercase?: boolean;
  pw_numbers?: boolean;
  pw_specialchars?: boolean;
}

/** Hashes a new password once it meets the rules of every organisation that it opens. */
export async function hashNewPassword(
  password: string,
  companies: readonly Readonly<CompanyRecord>[],
): Promise<string> {
  const rules = companies.map(({ settings }) => (settings['password_restrictions'] ?? {}) as PasswordRules);
  if (!rules.every((rule) => isAllowedPassword(password, rule))) {
    refuse('pw_requirements_not_fulfilled', 'The password does not meet the rules');
  }
  return hash(password, 10);
}

function isAllowedPassword(password: string, rules: PasswordRules): boolean {
  if (password.length < (rules.pw_min_length || 8)) return false;
  return (
    (!rules.pw_uppercase_lowercase || (/[a-z]/.test(password) && /[A-Z]/.test(password))) &&
    (!rules.pw_numbers || /[0-9]/.test(password)) &&
    (!rules.pw_specialchars || /[ !@#$%^&*()_+\-=[\]{};':"\\|,.<>/?]/.test(password))
  );
}
