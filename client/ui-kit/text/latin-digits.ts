/** An Arabic keyboard types digits of its own. In both of their ranges the last four bits are the value. */
export const withLatinDigits = (text: string): string =>
  text.replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 0xf));
