/*
 * Asks the feed for a newer release and turns the reply into one of three events: a release name,
 * nothing available, or a failure message. The request goes through whichever upstream the
 * forwarder holds at that moment, so a changed proxy rule applies from the next check. A check
 * before the feed is set ends in the failure event, not in a throw.
 */
import { EventEmitter } from 'node:events';
import { json } from 'node:stream/consumers';
import { messageOf } from '../../host';
import type { PlatformUpdater, UpdaterEvents } from '../desktop-runtime';
import type { Forwarder } from './forwarder';

const PATIENCE_MS = 30_000;

/** Reports what the feed offers. It downloads and installs nothing, since it could not verify it. */
export class FeedUpdater extends EventEmitter<UpdaterEvents> implements PlatformUpdater {
  private feed?: URL;

  constructor(private readonly forwarder: Forwarder) {
    super();
  }

  setFeed(address: string): void {
    this.feed = new URL(address);
  }

  check(): void {
    this.newerRelease().then(
      (name) => (name ? this.emit('downloaded', name) : this.emit('not-available')),
      (error: unknown) => this.emit('failed', messageOf(error)),
    );
  }

  private async newerRelease(): Promise<string | undefined> {
    if (!this.feed) throw new Error('Update URL is not set');
    const signal = AbortSignal.timeout(PATIENCE_MS);
    const answer = await this.forwarder.upstream.request(this.feed, {
      method: 'GET',
      headers: {},
      body: Buffer.alloc(0),
      signal,
    });
    // Drains a body that nobody will read, so that it does not hold its connection.
    if (answer.statusCode !== 200) answer.resume();
    if (answer.statusCode === 204) return undefined;
    // Object() turns a JSON null into an empty object, so it reaches the error below with its
    // status.
    const { name } = answer.statusCode === 200 ? Object(await json(answer)) : { name: undefined };
    if (typeof name !== 'string') throw new Error(`The feed names no release (${answer.statusCode}).`);
    return name;
  }
}
