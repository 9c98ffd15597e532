/*
 * Checks which addresses a link preview may ask, what it takes from a page's head and how long
 * repetitive markup keeps it busy. The first test runs a real local server and counts its
 * requests, so a refusal has to come before anything is sent.
 */
import assert from 'node:assert/strict';
import http, { createServer } from 'node:http';
import { syncBuiltinESMExports } from 'node:module';
import type { AddressInfo } from 'node:net';
import { it } from 'node:test';
import { isPublicAddress, MAX_BYTES, readDetails, readPage } from './page-details';

it('never asks a machine that only this network reaches', async (t) => {
  const inner = ['127.0.0.1', '10.1.2.3', '172.31.0.1', '192.168.1.1', '169.254.169.254', '0.0.0.0'];
  const inner6 = ['::1', '::', 'fd00::1', 'fe80::1', '::ffff:127.0.0.1', '::ffff:10.0.0.1'];
  assert.deepEqual([...inner, ...inner6, 'localhost', ''].filter(isPublicAddress), []);
  assert.ok(['93.184.215.14', '172.32.0.1', '2606:2800:21f::1'].every(isPublicAddress));

  let asked = 0;
  const server = createServer(({ url, headers: { host } }, response) => {
    asked++;
    const headers = { 'Content-Type': 'text/html', Location: `http://${host}/` };
    response.writeHead(url === '/away' ? 302 : 200, headers).end('<title>Inside</title>');
  });
  await new Promise<void>((resolve) => server.listen(0, resolve));
  const { port } = server.address() as AddressInfo;
  for (const host of ['localhost', '127.0.0.1', '[::1]', '2130706433', '0x7f.1']) {
    assert.equal(await readPage(`http://${host}:${port}/`), undefined);
  }
  assert.equal(asked, 0);

  // A page outside that leads inside.
  const { get } = http;
  const outside = t.mock.method(http, 'get', (url: URL, _options: object, answer: () => void) =>
    get(url.hostname === 'example.org' ? `http://127.0.0.1:${port}/away` : url, answer),
  );
  // Named imports of a built-in module see the replaced function only after this call.
  syncBuiltinESMExports();
  const details = await readPage('http://example.org/');
  outside.mock.restore();
  syncBuiltinESMExports();
  server.close();
  // The one request is the redirecting page; a second would mean that the redirect was followed.
  assert.deepEqual([details, asked], [undefined, 1]);
});

it('reads what a page says about itself', () => {
  const url = new URL('https://example.org/a/b');
  // Covers single quotes, content ahead of property, both kinds of entity and og:title winning
  // over the title element.
  const html = `<head><title>Plain</title><meta content='Tom &amp; &#x4A;o' property="og:title">
    <meta name="description" content="Two lines"><meta property="og:image" content="../c.png"></head>
    <body><meta property="og:description" content="not from here">`;
  assert.deepEqual(readDetails(html, url), {
    url: 'https://example.org/a/b',
    title: 'Tom & Jo',
    description: 'Two lines',
    image: 'https://example.org/c.png',
  });
  assert.equal(readDetails('<title> </title>', url), undefined);
});

it('reads the largest page in a moment, whatever it is made of', () => {
  for (const piece of ['<meta ', '<title', '<body', '<meta name="', ' content=', '&#']) {
    const start = performance.now();
    readDetails(`<meta ${piece.repeat(MAX_BYTES / piece.length)}`, new URL('https://example.org'));
    assert.ok(performance.now() - start < 2000, piece);
  }
});
