import { keepIn } from '@core/storage/keep-in';

/** Read by the page's start script, which cannot decrypt the stored choice: without it a dark client starts white. */
const START_THEME = 'startTheme';

export function applyTheme(page: HTMLElement, theme: 'default' | 'dark'): void {
  page.classList.toggle('theme--dark', theme === 'dark');
  page.classList.toggle('theme--default', theme === 'default');
  keepIn(localStorage, START_THEME, theme);
}
