/** Names that differ only in case or in the blanks around them would be mistaken for each other. */
export const isSameName = (a: string, b: string): boolean =>
  a.trim().toLowerCase() === b.trim().toLowerCase();
