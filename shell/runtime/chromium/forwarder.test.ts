/*
 * Exercises the forwarder over real loopback connections. The first test starts a child process
 * for each case, since the source address and the user of a connection decide whether it is
 * served. The second puts a small server behind the forwarder and records the interim status that
 * precedes the final answer.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { it } from 'node:test';
import { promisify } from 'node:util';
import { Forwarder } from './forwarder';

/** Prints the status of the answer. It changes its user itself, as that one may not be allowed to start Node. */
const CLIENT = `
  const [port, localAddress, user] = process.argv.slice(1);
  process.setuid(Number(user));
  require('node:http')
    .get({ host: '127.0.0.1', port, localAddress, path: 'http://somewhere.example/', agent: false })
    .on('response', (response) => console.log(response.resume().statusCode))
    .on('error', () => console.log('refused'));
`;

it(
  'serves only connections that it can trace to its own user',
  { skip: process.platform !== 'linux' },
  async () => {
    // Answers each address locally, so a 200 needs no network and a refusal can come only from the
    // owner check.
    const port = await new Forwarder(async () => ({ status: 200, headers: {}, body: '' })).listen();
    const self = process.getuid!();
    const cases = [
      ['127.0.0.1', self, '200'],
      ['127.0.0.2', self, 'refused'],
      // Only root can act as somebody else.
      ...(self === 0 ? [['127.0.0.1', 65534, 'refused']] : []),
    ];
    for (const [address, user, expected] of cases) {
      // With -e there is no script path in the child's argv, so its own arguments start at index
      // 1.
      const words = ['-e', CLIENT, ...[port, address, user].map(String)];
      const { stdout } = await promisify(execFile)(process.execPath, words);
      assert.equal(stdout.trim(), expected, `user ${user} from ${address}`);
    }
  },
);

it('passes on that a form has arrived, so that the browser does not repeat it', async (test) => {
  const server = createServer((form, answer) => {
    form.resume().on('end', () => {
      // Sends status 102 only after the whole form has been read.
      answer.writeProcessing();
      answer.end('done');
    });
  }).listen(0, '127.0.0.1');
  test.after(() => server.close());
  await once(server, 'listening');
  const port = await new Forwarder(() => undefined).listen();
  // A proxy request carries the full address as its path, which the forwarder parses as a URL.
  const path = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const sent = request({ host: '127.0.0.1', port, path, method: 'POST', agent: false }).end('form');
  const heard: unknown[] = [];
  // Interim answers arrive before 'response', so the list is complete when the final status is
  // appended.
  sent.on('information', ({ statusCode }) => heard.push(statusCode));
  const [answer] = await once(sent, 'response');
  assert.deepEqual([...heard, answer.resume().statusCode], [102, 200]);
});
