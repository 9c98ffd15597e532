/** "adminListUsers" gives "admin_list_users". */
export type Underscored<
  Text extends string,
  Done extends string = '',
> = Text extends `${infer Letter}${infer Rest}`
  ? Underscored<Rest, `${Done}${Letter extends Lowercase<Letter> ? Letter : `_${Lowercase<Letter>}`}`>
  : Done;

/** Text tests of the password form and the name forms of permissions. */
export const StringUtils = {
  stringHasMinLength: (text: string, length: number): boolean => text.length >= length,
  stringHasSpecialChars: (text: string): boolean => /[ !@#$%^&*()_+\-=[\]{};':"\\|,.<>/?]/.test(text),
  stringHasLowerAndUppercase: (text: string): boolean => /[a-z]/.test(text) && /[A-Z]/.test(text),
  stringHasNumbers: (text: string): boolean => /[0-9]/.test(text),

  /** "admin_list_users" gives "adminListUsers" */
  underscoreToCamelCase: (text: string): string =>
    text.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase()),

  /** "adminListUsers" gives "admin_list_users" */
  camelCaseToUnderscore: (text: string): string =>
    text.replace(/\.?([A-Z]+)/g, (_, letters: string) => '_' + letters.toLowerCase()).replace(/^_/, ''),

  /** The server writes booleans as true, 1 or "1". */
  toBoolean: (value: unknown): boolean => value === true || value === 1 || value === '1',
};
