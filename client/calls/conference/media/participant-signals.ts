import { computed, type Signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { participantTracksObservable, type TrackReference } from '@livekit/components-core';
import type { Participant, Track } from 'livekit-client';
import { type Observable, of, switchMap } from 'rxjs';

// The library changes its objects in place and reports it by events. Call these functions in an injection context.

export function follow<T>(
  participant: Signal<Participant | undefined>,
  observe: (participant: Participant) => Observable<T>,
): Signal<T | undefined> {
  return toSignal(toObservable(participant).pipe(switchMap((one) => (one ? observe(one) : of(undefined)))));
}

/** A reference with the track that its publication had at that moment; none while it is not received. */
export interface LiveTrack extends TrackReference {
  track: Track | undefined;
}

/** What a participant publishes from one source, unless it is muted. */
export function trackOf(participant: Signal<Participant | undefined>, source: Track.Source) {
  const references = follow(participant, (one) => participantTracksObservable(one, { sources: [source] }));
  return computed<LiveTrack | undefined>(
    () => {
      const reference = references()?.find(({ publication }) => !publication.isMuted);
      return reference && { ...reference, track: reference.publication.track };
    },
    { equal: (a, b) => a?.publication === b?.publication && a?.track === b?.track },
  );
}
