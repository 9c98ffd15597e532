import type { TrackReference } from '@livekit/components-core';
import type { RemoteTrackPublication } from 'livekit-client';

/** A video that is scrolled out of sight for a moment need not be fetched again. */
export const OFF_SCREEN_TIME = 3000;

const demands = new WeakMap<object, { visibleViews: Set<object>; timer?: ReturnType<typeof setTimeout> }>();

/** A remote video is received while at least one of its views is on screen. */
export function reportVisibility(
  { participant, publication }: TrackReference,
  view: object,
  isVisible: boolean,
) {
  if (participant.isLocal) return;
  const remote = publication as RemoteTrackPublication;
  const demand = demands.get(remote) ?? { visibleViews: new Set() };
  demands.set(remote, demand);
  const subscribe = (isDesired: boolean) => {
    if (remote.isDesired !== isDesired && participant.trackPublications.has(remote.trackSid))
      remote.setSubscribed(isDesired);
  };
  if (isVisible) demand.visibleViews.add(view);
  else demand.visibleViews.delete(view);
  clearTimeout(demand.timer);
  if (demand.visibleViews.size) subscribe(true);
  else demand.timer = setTimeout(() => subscribe(false), OFF_SCREEN_TIME);
}
