/*
 * Turns the observables and signals of ConferenceService into one set of signals for the views. It
 * must be called in an injection context, and its subscriptions end with that context.
 */
import { computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { Question } from '@kit/modal/confirm-dialog.component';
import { ConferenceService } from './conference.service';

export const leaveQuestion: Question = {
  title: 'dashboard.conference.leaveConferenceModal.title',
  message: 'dashboard.conference.leaveConferenceModal.text',
  confirm: 'dashboard.conference.leaveConferenceModal.confirmed',
  cancel: 'dashboard.conference.leaveConferenceModal.rejected',
  danger: true,
};

/** What the room and its minimised view both show. */
export function injectConferenceState() {
  const conference = inject(ConferenceService);
  return {
    /** Translation key of what keeps the others from being heard and seen. */
    trouble: computed(() => {
      // Asked first, because leaving also resets `isConnected`. In another order an ended
      // conference would be shown as still connecting.
      if (!conference.isHeld()) return 'dashboard.conference.ended';
      // `isConnected` stays true while a lost connection is being restored, so the interruption
      // has to be asked for separately.
      const isReached = conference.isConnected() && !conference.isInterrupted();
      if (!isReached) return 'shared.components.call.connecting';
      // Only zero or not matters: one silenced voice gives the same key as three.
      return conference.silencedVoices() ? 'dashboard.conference.silenced' : null;
    }),
    participants: toSignal(conference.participants$, { requireSync: true }),
    runtime: toSignal(conference.meetingRuntime, { requireSync: true }),
    hasVideo: toSignal(conference.localParticipantVideo$, { requireSync: true }),
    hasAudio: toSignal(conference.localParticipantAudio$, { requireSync: true }),
    isSharing: toSignal(conference.localParticipantScreensharing$, { requireSync: true }),
  };
}
