/*
 * Starts the server from the command line. The options are read and checked first, so that a
 * mistake ends the process with a message and the help before the server starts. The server then
 * gets a seed for its demo data, and the demo accounts are printed, with a registration link if
 * one is usable. On a signal to stop, the server is closed before the process ends.
 */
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

const HELP = `npm start -- [options]

  --port 4201                    Where it answers. Without it, the variable PORT counts.
  --host 0.0.0.0                 Who can reach it. By default this machine alone.
  --data folder                  What it keeps. By default the folder "data".
  --demo full                    What an empty data folder is filled with: ${Object.keys(DEMOS).join(', ')}.
  --edition name                 One of ${Object.values(Brands).join(', ')}.
  --flags a,b                    Developer flags that start switched on besides "megolm" and "livekit".
  --time-zone Europe/Berlin      By whose clock the series of the calendar count. By default the machine's.
  --turn turn:relay.example:3478 The TURN server of calls. Its login is read from TURN_USER and TURN_PASSWORD.
  --livekit wss://meet.example   The LiveKit server of conferences. Needs LIVEKIT_API_KEY and LIVEKIT_API_SECRET.`;

/** Throws a sentence that names what is wrong. */
function readOptions() {
  const text = { type: 'string' } as const;
  // parseArgs is strict by default: it throws for an option that is not listed, and for a text
  // option without its value.
  const { values } = parseArgs({
    options: {
      help: { type: 'boolean' },
      port: { ...text, default: process.env['PORT'] ?? '4201' },
      data: { ...text, default: fileURLToPath(new URL('../data', import.meta.url)) },
      demo: { ...text, default: 'full' },
      ...{ host: text, edition: text, flags: text, 'time-zone': text, turn: text, livekit: text },
    },
  });
  const { demo, edition, turn, livekit, 'time-zone': timeZone } = values;
  // The cast hides that demo can be any text. A name that is not listed, such as "small", gives
  // undefined, which the next line turns into a message.
  const fill = DEMOS[demo as keyof typeof DEMOS];
  if (!fill) throw new Error(`--demo is one of ${Object.keys(DEMOS).join(', ')}`);
  // Typed as plain strings, since includes would otherwise take nothing but the names it already
  // knows.
  const editions: string[] = Object.values(Brands);
  if (edition && !editions.includes(edition)) throw new Error(`--edition is one of ${editions.join(', ')}`);
  // Node takes an unknown one for UTC, without a word.
  if (timeZone) new Intl.DateTimeFormat('en', { timeZone });
  return {
    ...values,
    ...{ fill, timeZone },
    turnServer: turn ? readTurnServer(turn, process.env) : undefined,
    conferenceEndpoint: livekit ? readConferenceEndpoint(livekit, process.env) : undefined,
  };
}

function optionsOrExit(): ReturnType<typeof readOptions> {
  try {
    return readOptions();
  } catch (error) {
    console.error(`${(error as Error).message}\n\n${HELP}`);
    process.exit(1);
  }
}

const { fill, timeZone, ...options } = optionsOrExit();
// Comes after the checks, so a wrong option beside --help still ends with an error.
if (options.help) {
  console.log(HELP);
  process.exit();
}
// Set before the server starts and the demo is filled, so that both reckon local times by this
// clock from the beginning.
if (timeZone) process.env['TZ'] = timeZone;
/**
 * Whatever the server hands over besides the state is passed on as it is. The encrypted channel is
 * opened once the fill is done.
 */
const seed: Seed = async (state, ...details) => {
  console.log('Filling the demo organisation. Its keys take some seconds, this once.');
  await fill(state, ...details);
  openEncryptedChannel(state);
};

/**
 * The flags add to the two fixed ones: "a,b" gives megolm, livekit, a and b.
 */
const server = await startServer({
  port: Number(options.port),
  host: options.host,
  data: options.data,
  seed,
  turnServer: options.turnServer,
  conferenceEndpoint: options.conferenceEndpoint,
  settings: {
    edition: options.edition,
    developerFlags: ['megolm', 'livekit', ...(options.flags?.split(',') ?? [])],
  },
}).catch((error: unknown) => {
  // A store that is in use is an expected failure and gets its message alone; anything else is
  // thrown on.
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
/**
 * A data folder that was filled earlier may hold no usable link any more; then nothing is printed.
 */
const link = server.state.registerLinks.find((one) => isUsable(server.state, one));
if (link) console.log(`\nOr register: ${registrationAddress(server.url, link.key)}`);

// The handler is removed as it runs, so a second signal of the same kind ends the process at once,
// even if closing hangs.
for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void server.close().then(() => process.exit(0)));
}
