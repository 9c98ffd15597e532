import assert from 'node:assert/strict';
import { it } from 'node:test';
import tls from 'node:tls';
import { Upstream } from './upstream';

it('trusts the authorities that an organisation has installed, and those that the runtime knows', async () => {
  const trusted: string[] = [];
  Object.assign(tls, {
    getCACertificates: (from: string) => [`${from} authority`],
    setDefaultCACertificates: (certificates: string[]) => trusted.push(...certificates),
  });
  const upstream = new Upstream('', () => undefined);
  const request = () =>
    upstream.request(new URL('https://127.0.0.1:1/'), { method: 'GET', headers: {}, body: Buffer.of() });
  for (let count = 0; count < 2; count++) await assert.rejects(request(), /ECONNREFUSED/);
  assert.deepEqual(trusted, ['default authority', 'system authority']);
});
