/**
 * Some systems write a letter with its accent as one character, others as two. New passphrases are taken in one form;
 * what an older one protects opens with what was typed, or with the same letters in another form.
 */
export const newPassphrase = (typed: string): string => typed.normalize('NFC');

export const passphraseForms = (typed: string): string[] => [
  ...new Set([typed, typed.normalize('NFC'), typed.normalize('NFD')]),
];

/** Opens with the first form that fits; each wrong one has to throw. */
export async function openInAnyForm<T>(typed: string, open: (passphrase: string) => Promise<T>): Promise<T> {
  const [first, ...others] = passphraseForms(typed);
  try {
    return await open(first);
  } catch (error) {
    for (const other of others) {
      const opened = await open(other).then(
        (result) => ({ result }),
        () => undefined,
      );
      if (opened) return opened.result;
    }
    throw error;
  }
}
