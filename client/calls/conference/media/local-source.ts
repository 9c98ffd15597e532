import { type LocalParticipant, type LocalTrack, Track, TrackEvent } from 'livekit-client';
import { BehaviorSubject } from 'rxjs';

type Publisher = Pick<LocalParticipant, 'publishTrack' | 'unpublishTrack'>;

/**
 * The user's camera, microphone or screen in a conference. Opening and publishing take time, so the newest request
 * wins: a track that arrives after `stop` or after a later request is stopped at once.
 */
export class LocalSource {
  readonly isPublished$ = new BehaviorSubject(false);
  /** To be switched on once the user no longer talks in a call. */
  isOnHold = false;
  private held?: { track: LocalTrack; publisher: Publisher };
  private newestRequest = 0;

  constructor(private readonly source: Track.Source) {}

  /** Also while it is still being published. */
  get track(): LocalTrack | undefined {
    return this.held?.track;
  }

  /** Publishes what `open` yields in place of the former track. `open` can ask whether it is still wanted. */
  async publish(
    publisher: Publisher,
    name: string,
    open: (isWanted: () => boolean) => Promise<LocalTrack | null>,
  ): Promise<void> {
    const request = ++this.newestRequest;
    this.isOnHold = false;
    const isWanted = () => request === this.newestRequest;
    const track = await open(isWanted);
    if (!track || !isWanted()) return track?.stop();
    const withdrawn = this.release();
    this.held = { track, publisher };
    const stopIfHeld = () => this.track === track && this.stop();
    // The library replaces a lost camera or microphone by another, and mutes the track if there is none.
    track.on(this.source === Track.Source.ScreenShare ? TrackEvent.Ended : TrackEvent.Muted, stopIfHeld);
    try {
      await withdrawn;
      if (this.track === track) await publisher.publishTrack(track, { name, source: this.source });
      if (this.track === track) this.isPublished$.next(true);
    } catch (error) {
      if (this.track !== track) return;
      this.stop();
      throw error;
    }
  }

  hold(): void {
    const wasOn = this.isOnHold || !!this.held;
    this.stop();
    this.isOnHold = wasOn;
  }

  stop(): void {
    this.newestRequest++;
    this.isOnHold = false;
    void this.release();
    this.isPublished$.next(false);
  }

  /** The device closes first: the server's answer may never come. */
  private async release(): Promise<void> {
    if (!this.held) return;
    const { track, publisher } = this.held;
    this.held = undefined;
    track.stop();
    await publisher.unpublishTrack(track).catch(() => undefined);
  }
}
