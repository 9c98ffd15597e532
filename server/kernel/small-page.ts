import { createHash } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { escapeHtml } from '../../client/base/text/escape-html';
import { respond } from './http';

/** The same text in each language of the client. */
export type Wording = Record<'en' | 'de' | 'ar', string>;

interface SmallPage {
  title: Wording;
  text?: Wording;
  leadsToLogin?: boolean;
  /** Sent to the same address; with a label, it asks for a password. */
  form?: { label?: Wording; button: Wording; error?: Wording };
}

const LOGIN: Wording = { en: 'Log in', de: 'Anmelden', ar: 'تسجيل الدخول' };

/** The client's look in a few lines: its own style sheet belongs to a build that need not be there. */
const STYLE = `
  :root { color-scheme: light dark; --desk: #f1f2f4; --sheet: #fff; --text: #1d1e22; --soft: #4d5568; --line: #8a8f9b; --action: #2f384e; --on-action: #fff; --danger: #ad1035; }
  @media (prefers-color-scheme: dark) {
    :root { --desk: #151618; --sheet: #1d1e22; --text: #e4e5e7; --soft: #c6c8ce; --line: #6b7281; --action: #e4e5e7; --on-action: #1d1e22; --danger: #ff7278; }
  }
  * { box-sizing: border-box; }
  body { display: grid; min-height: 100vh; margin: 0; padding: 16px; background: var(--desk); color: var(--text); font: 14px/20px 'Figtree Variable', Figtree, system-ui, sans-serif; }
  main { width: 100%; max-width: 408px; margin: auto; padding: 32px; border-radius: 16px; background: var(--sheet); }
  h1 { margin: 0; font-size: 18px; line-height: 24px; }
  p { margin: 4px 0 0; color: var(--soft); }
  label { display: grid; gap: 4px; margin-block-start: 24px; font-weight: 550; }
  input { width: 100%; height: 48px; padding-inline: 12px; border: 1px solid var(--line); border-radius: 8px; background: none; color: inherit; font: inherit; }
  [role=alert] { min-height: 20px; color: var(--danger); }
  button, a { display: grid; place-items: center; width: 100%; height: 48px; margin-block-start: 16px; border: 0; border-radius: 8px; background: var(--action); color: var(--on-action); font: inherit; font-weight: 550; text-decoration: none; cursor: pointer; }
  :focus-visible { outline: 2px solid var(--action); outline-offset: 2px; }
  input:focus-visible { outline-offset: -2px; }`;

/** A download leaves the page as it was, with the password and the last error still on it. */
const SCRIPT = `
  document.querySelector('form')?.addEventListener('submit', ({ target }) => setTimeout(() => {
    target.reset();
    document.querySelector('[role=alert]').textContent = '';
  }));`;

const sourceOf = (text: string) => `'sha256-${createHash('sha256').update(text).digest('base64')}'`;
const POLICY = `default-src 'none'; style-src ${sourceOf(STYLE)}; script-src ${sourceOf(SCRIPT)}; form-action 'self'; frame-ancestors 'none'`;

/** For people who open an address of the server itself, such as a mailed link: without the client, in their language. */
export function respondWithPage(
  request: IncomingMessage,
  response: ServerResponse,
  status: number,
  { title, text, leadsToLogin, form }: SmallPage,
): void {
  const language = languageOf(request);
  const say = (wording: Wording | undefined) => escapeHtml(wording?.[language] ?? '');
  response.setHeader('Content-Security-Policy', POLICY);
  const page = `<!doctype html>
<html lang="${language}" dir="${language === 'ar' ? 'rtl' : 'ltr'}">
<meta name="viewport" content="width=device-width">
<title>${say(title)}</title>
<style>${STYLE}</style>
<main>
<h1>${say(title)}</h1>
${text ? `<p>${say(text)}</p>` : ''}
${leadsToLogin ? `<a href="/">${say(LOGIN)}</a>` : ''}
${
  form
    ? `<form method="post">
${form.label ? `<label>${say(form.label)} <input type="password" name="password" autocomplete="off" required autofocus></label>` : ''}
<p role="alert">${say(form.error)}</p>
<button>${say(form.button)}</button>
</form>`
    : ''
}
</main>
<script>${SCRIPT}</script>
</html>`;
  respond(response, status, 'text/html; charset=utf-8', page);
}

/** Browsers name the languages of their user with the preferred one first. */
export function languageOf({ headers }: IncomingMessage): keyof Wording {
  const found = /(?:^|[, ])(en|de|ar)\b/i.exec(headers['accept-language'] ?? '')?.[1];
  return (found?.toLowerCase() ?? 'en') as keyof Wording;
}
