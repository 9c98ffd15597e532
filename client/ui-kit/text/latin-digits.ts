/** Arabic and Japanese keyboards type digits of their own. In each of their ranges the last four bits are the value. */
export const withLatinDigits = (text: string): string =>
  text.replace(/[٠-٩۰-۹０-９]/g, (digit) => String(digit.charCodeAt(0) & 0xf));
