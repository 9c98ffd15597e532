import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { Brands } from '../client/base/brands';
import { readTurnServer } from './calls/tables';
import { readConferenceEndpoint } from './conferences/conference-server';
import { demoAccounts, fillDemo, fillQuickDemo } from './demo/demo';
import { openEncryptedChannel } from './demo/encrypted-channel';
import { fillLargeDemo } from './demo/large';
import { InUse } from './kernel/store';
import { isUsable, registrationAddress } from './registration/invitations';
import { startServer, type Seed } from './start';

/** What an empty data folder is filled with: real keys, keys for tests, or a thousand chats for measuring. */
const DEMOS = { full: fillDemo, quick: fillQuickDemo, large: fillLargeDemo };

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: process.env['PORT'] ?? '4201' },
    host: { type: 'string' },
    edition: { type: 'string' },
    /** Developer flags that start switched on besides "megolm" and "livekit", separated by commas. */
    flags: { type: 'string' },
    /** The TURN server of calls, such as "turn:relay.example:3478". Its login is read from TURN_USER and TURN_PASSWORD. */
    turn: { type: 'string' },
    /** The LiveKit server of conferences, such as "wss://meet.example". Needs LIVEKIT_API_KEY and LIVEKIT_API_SECRET. */
    livekit: { type: 'string' },
    /** Such as "Europe/Berlin", by whose clock the series of the calendar count. By default the machine's. */
    'time-zone': { type: 'string' },
    demo: { type: 'string', default: 'full' },
    data: { type: 'string', default: fileURLToPath(new URL('../data', import.meta.url)) },
  },
});

const fill = DEMOS[values.demo as keyof typeof DEMOS];
if (!fill) throw new Error(`--demo is one of ${Object.keys(DEMOS).join(', ')}`);
const editions: string[] = Object.values(Brands);
if (values.edition && !editions.includes(values.edition))
  throw new Error(`--edition is one of ${editions.join(', ')}`);
const timeZone = values['time-zone'];
if (timeZone) {
  // Node takes an unknown one for UTC, without a word.
  new Intl.DateTimeFormat('en', { timeZone });
  process.env['TZ'] = timeZone;
}
const seed: Seed = async (state, ...details) => {
  console.log('Filling the demo organisation. Its keys take some seconds, this once.');
  await fill(state, ...details);
  openEncryptedChannel(state);
};

const server = await startServer({
  port: Number(values.port),
  host: values.host,
  data: values.data,
  seed,
  turnServer: values.turn ? readTurnServer(values.turn, process.env) : undefined,
  conferenceEndpoint: values.livekit ? readConferenceEndpoint(values.livekit, process.env) : undefined,
  settings: {
    edition: values.edition,
    developerFlags: ['megolm', 'livekit', ...(values.flags?.split(',') ?? [])],
  },
}).catch((error: unknown) => {
  if (!(error instanceof InUse)) throw error;
  console.error(error.message);
  process.exit(1);
});

console.log(`\nTolvarin is ready: ${server.url}\n\nSign in as`);
for (const { email, password, keyPassword, note } of demoAccounts) {
  console.log(
    `  ${email.padEnd(34)} password ${password.padEnd(16)} ${keyPassword ? `key password ${keyPassword}` : (note ?? '')}`,
  );
}
const link = server.state.registerLinks.find((one) => isUsable(server.state, one));
if (link) console.log(`\nOr register: ${registrationAddress(server.url, link.key)}`);

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void server.close().then(() => process.exit(0)));
}
