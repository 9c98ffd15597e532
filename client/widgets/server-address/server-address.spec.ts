/*
 * Checks how typed server addresses are completed, against a default address set on the window.
 */
import { serverAddressOf } from './server-address';

// The default is global and must not leak into other tests.
afterEach(() => delete window.defaultBaseUrl);

// Loopback hosts get no "api." prefix, "apix." does not pass for one, and an empty text yields the
// default.
it.each([
  ['example.org', 'https://api.example.org'],
  ['http://example.org/', 'https://api.example.org'],
  ['https://api.example.org///', 'https://api.example.org'],
  ['api.example.org:443/', 'https://api.example.org:443'],
  ['https://chat.example.org/server/', 'https://api.chat.example.org/server'],
  ['https://apix.example.org', 'https://api.apix.example.org'],
  ['http://localhost:4201/', 'http://localhost:4201'],
  ['127.0.0.1:4201', 'http://127.0.0.1:4201'],
  ['localhost.example.org', 'https://api.localhost.example.org'],
  ['', 'https://chat.norrvik.example'],
  ['https://chat.norrvik.example', 'https://chat.norrvik.example'],
])('reads "%s" as %s', (typed, address) => {
  window.defaultBaseUrl = 'https://chat.norrvik.example';
  expect(serverAddressOf(typed)).toBe(address);
});
