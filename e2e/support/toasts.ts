import { type BrowserContext, expect, type Page } from '@playwright/test';

interface Toast {
  page: Page;
  text: string;
}

/** What the pages of the running test have shown, and the test has not named yet. */
let unnamed: Toast[] = [];

/** Notes each short message of the context's pages, however soon it goes. */
export async function noteToasts(context: BrowserContext): Promise<void> {
  await context.exposeBinding('noteToast', ({ page }, text: string) => unnamed.push({ page, text }));
  await context.addInitScript(() => {
    const { noteToast } = window as unknown as { noteToast: (text: string) => void };
    let shown: string | undefined;
    new MutationObserver(() => {
      const text = document.querySelector('app-global-error-message .toast span')?.textContent;
      if (text && text !== shown) noteToast(text);
      shown = text;
    }).observe(document, { childList: true, subtree: true });
  });
}

/** Waits for a short message with these words, also if it has gone already. Each is named once. */
export async function expectToast(page: Page, words: string): Promise<void> {
  const texts = () => unnamed.filter((toast) => toast.page === page).map(({ text }) => text);
  await expect.poll(texts).toContainEqual(expect.stringContaining(words));
  const named = unnamed.find((toast) => toast.page === page && toast.text.includes(words));
  unnamed = unnamed.filter((toast) => toast !== named);
}

/** Fails on short messages that the test has not named: most tell of something that went wrong beside it. */
export function expectNoOtherToasts(): void {
  const texts = unnamed.map(({ text }) => text);
  unnamed = [];
  expect(texts, 'Short messages that the test does not name with expectToast').toEqual([]);
}
