import { keepIn } from '../storage/keep-in';

const WANTED_PAGE = 'wantedPage';

/**
 * Where a link leads that was opened before the login. Each window has its own, and keeps it through a reload: phones
 * drop a page while somebody looks up a password.
 */
export function keepWantedPage(address: string): void {
  keepIn(sessionStorage, WANTED_PAGE, address);
}

export function takeWantedPage(): string | null {
  const address = sessionStorage.getItem(WANTED_PAGE);
  sessionStorage.removeItem(WANTED_PAGE);
  return address;
}
