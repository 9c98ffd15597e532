const ARABIC = /\p{Script=Arabic}/u;
const PHONE = String.raw`(?:\+\d|\(?0\d\d)(?:\)?[ /-]?\(?\d){5,}`;
const DATE = String.raw`\d{4}-\d\d-\d\d`;
const grouped = new RegExp(String.raw`(?<![\p{L}\d+])(?:${PHONE}|${DATE})(?![\p{L}\d])`, 'gu');

/** Takes markup. An Arabic line would show the groups of a phone number, and the parts of a date, in reverse order. */
export function isolateNumbers(html: string): string {
  if (!ARABIC.test(html)) return html;
  return html
    .split(/(<[^>]*>)/)
    .map((part, position) => (position % 2 ? part : part.replace(grouped, '<bdi dir="ltr">$&</bdi>')))
    .join('');
}
