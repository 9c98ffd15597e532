const entities: Readonly<Record<string, string>> = {
  '"': '&quot;',
  '&': '&amp;',
  "'": '&#39;',
  '<': '&lt;',
  '>': '&gt;',
};

/** The value as text that is safe between tags and inside quoted attributes. */
export function escapeHtml(value: unknown): string {
  return String(value).replace(/["&'<>]/g, (character) => entities[character]);
}
