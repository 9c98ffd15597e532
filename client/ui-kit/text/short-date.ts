const patterns: Readonly<Record<string, string | undefined>> = { de: 'DD.MM.YYYY', ar: 'YYYY/MM/DD' };

/** How a language writes a day in figures, in date fields as in lists that follow the language. */
export const shortDatePattern = (language: string): string => patterns[language] ?? 'MM/DD/YYYY';
