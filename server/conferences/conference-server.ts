/*
 * Tells callers where conferences run, and removes participants there. A configured LiveKit server
 * is used as given; without one, the first call of endpoint forks a relay process, sends it fresh
 * credentials and waits for the port that it answers with. The relay field holds the current child
 * and is cleared when that child ends or is stopped, so a later call starts another.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import { pathToFileURL } from 'node:url';
import { type Credentials, signAdminToken } from './access-token';

export const REMOVE_PARTICIPANT = '/twirp/livekit.RoomService/RemoveParticipant';
const ANSWER_MS = 5000;

export interface ConferenceEndpoint extends Credentials {
  url: string;
}

export function readConferenceEndpoint(url: string, environment: NodeJS.ProcessEnv): ConferenceEndpoint {
  const { LIVEKIT_API_KEY: key, LIVEKIT_API_SECRET: secret } = environment;
  if (!/^wss?:\/\/./.test(url) || !key || !secret)
    throw new Error('--livekit is written wss://host, and needs LIVEKIT_API_KEY and LIVEKIT_API_SECRET');
  return { url, key, secret };
}

/** Where conferences take place: on a LiveKit server, or else on a relay that starts with the first conference. */
export class ConferenceServer {
  private relay?: { child: ChildProcess; endpoint: Promise<ConferenceEndpoint> };

  constructor(private readonly external?: ConferenceEndpoint) {}

  async endpoint(): Promise<ConferenceEndpoint> {
    // The relay is stored before its promise settles, so callers who arrive during the start share
    // one process.
    return this.external ?? (this.relay ??= this.startRelay()).endpoint;
  }

  /** Whether the participant is now out of the room, or was not in it. */
  async removeParticipant(room: string, identity: string): Promise<boolean> {
    // Without a relay nobody can be in a room, and calling endpoint() would start one just to
    // remove nobody.
    if (!this.external && !this.relay) return true;
    try {
      const endpoint = await this.endpoint();
      const response = await fetch(
        endpoint.url.replace(/^ws/, 'http').replace(/\/$/, '') + REMOVE_PARTICIPANT,
        {
          method: 'POST',
          headers: {
            Authorization: `Bearer ${signAdminToken(room, endpoint)}`,
            'Content-Type': 'application/json',
          },
          body: JSON.stringify({ room, identity }),
          signal: AbortSignal.timeout(ANSWER_MS),
        },
      );
      await response.body?.cancel();
      return response.ok || response.status === 404;
    } catch {
      // A timeout or a failed connection leaves the outcome unknown, hence false instead of an
      // error.
      return false;
    }
  }

  /** Ends all conferences on the relay. */
  stopRelay(): void {
    this.relay?.child.kill('SIGKILL');
    this.relay = undefined;
  }

  /** In a process of its own, because the native WebRTC library crashes when its process exits. */
  private startRelay() {
    const loader = pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href;
    const child = fork(new URL('./relay/main.ts', import.meta.url), { execArgv: ['--import', loader] });
    const credentials = { key: 'relay', secret: randomBytes(32).toString('hex') };
    const endpoint = new Promise<ConferenceEndpoint>((resolve, reject) => {
      const ended = () => {
        // After stopRelay a new child may already be running when the old one's exit arrives; the
        // comparison keeps that event from clearing the new one. Once the port has come, the
        // reject has no effect.
        if (this.relay?.child === child) this.relay = undefined;
        reject(new Error('The conference relay did not start'));
      };
      child.on('error', ended).on('exit', ended);
      child.once('message', (port) => resolve({ url: `ws://127.0.0.1:${Number(port)}`, ...credentials }));
    });
    child.send(credentials);
    return { child, endpoint };
  }
}
