/*
 * Keeps an incoming track together with its owner and description, and for audio also listens for
 * speech. The sink notes the time of the last loud sample, which isSpeaking compares with now,
 * until close() stops it.
 */
import type { TrackInfo } from '@livekit/protocol';
import wrtc from '@roamhq/wrtc';

/** Of 32,767. */
const SPEECH_AMPLITUDE = 1500;
/**
 * Bridges short gaps: after a last loud sample at 1,000 ms, isSpeaking holds up to 1,599 ms.
 */
const PAUSE_MS = 600;

/** One track that a participant sends. */
export class Publication {
  private readonly sink?: InstanceType<typeof wrtc.nonstandard.RTCAudioSink>;
  private loudAt = 0;

  constructor(
    readonly ownerSid: string,
    readonly info: TrackInfo,
    readonly track: MediaStreamTrack,
  ) {
    if (track.kind !== 'audio') return;
    this.sink = new wrtc.nonstandard.RTCAudioSink(track);
    this.sink.ondata = ({ samples }: { samples: Int16Array }) => {
      if (samples.some((sample) => sample > SPEECH_AMPLITUDE)) this.loudAt = Date.now();
    };
  }

  get isSpeaking(): boolean {
    return Date.now() - this.loudAt < PAUSE_MS;
  }

  /** The client finds participant and track by the name of the stream. */
  createStream(): MediaStream {
    return new wrtc.MediaStream({ id: `${this.ownerSid}|${this.info.sid}` } as unknown as MediaStream);
  }

  close(): void {
    this.sink?.stop();
  }
}
