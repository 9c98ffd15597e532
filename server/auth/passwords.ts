import { hash } from 'bcryptjs';
import type { CompanyRecord } from '../company/tables';
import { refuse } from '../kernel/refusal';

const USUAL_LENGTH = 8;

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
  if (!isAllowedPassword(password, strictestRules(companies))) {
    refuse('pw_requirements_not_fulfilled', 'The password does not meet the rules');
  }
  return hash(password, 10);
}

/** What a password must meet to satisfy all these organisations. */
export function strictestRules(companies: readonly Readonly<CompanyRecord>[]): Required<PasswordRules> {
  // Rules that are switched off keep their values, but do not bind.
  const all = companies
    .map(({ settings }) => (settings['password_restrictions'] ?? {}) as PasswordRules)
    .map((rules): PasswordRules => ((rules.pw_restrictions ?? true) ? rules : {}));
  const isAsked = (name: keyof PasswordRules) => all.some((rules) => rules[name]);
  const lengths = all.map(({ pw_min_length }) => pw_min_length || USUAL_LENGTH);
  return {
    pw_restrictions: isAsked('pw_restrictions'),
    pw_min_length: lengths.length ? Math.max(...lengths) : USUAL_LENGTH,
    pw_uppercase_lowercase: isAsked('pw_uppercase_lowercase'),
    pw_numbers: isAsked('pw_numbers'),
    pw_specialchars: isAsked('pw_specialchars'),
  };
}

function isAllowedPassword(password: string, rules: Required<PasswordRules>): boolean {
  if (password.length < rules.pw_min_length) return false;
  return (
    (!rules.pw_uppercase_lowercase || (/[a-z]/.test(password) && /[A-Z]/.test(password))) &&
    (!rules.pw_numbers || /[0-9]/.test(password)) &&
    (!rules.pw_specialchars || /[ !@#$%^&*()_+\-=[\]{};':"\\|,.<>/?]/.test(password))
  );
}
