import { defaultServerAddress } from '@core/environment/settings';

const loopback = /^(https?:\/\/)?(localhost|[\w-]+\.localhost|127(\.\d{1,3}){3}|\[::1\])(?=[:/?#]|$)/i;

/**
 * The server address that a typed text stands for: messaging servers answer encrypted connections at "api." of their
 * domain. The configured address is known to be right, and a server on this very machine has no such name.
 */
export function serverAddressOf(typed: string): string {
  const text = typed || defaultServerAddress();
  if (text === defaultServerAddress()) return withoutSlashes(text);
  const [own, scheme] = loopback.exec(text) ?? [];
  if (own) return withoutSlashes(scheme ? text : `http://${text}`);

  const secure = text.replace('http://', 'https://');
  const address = secure.startsWith('https://') ? secure : `https://${secure}`;
  return withoutSlashes(
    address.startsWith('https://api.') ? address : address.replace('https://', 'https://api.'),
  );
}

const withoutSlashes = (address: string) => address.replace(/\/+$/, '');
