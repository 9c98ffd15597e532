/*
 * Encodes the signals that go to a client and reads from an offer which media it carries. Signals
 * for a socket that is not open are dropped without an error.
 */
import { randomBytes } from 'node:crypto';
import { type DisconnectReason, LeaveRequest_Action, SignalResponse } from '@livekit/protocol';
import type { WebSocket } from 'ws';

export type Signal = NonNullable<NonNullable<ConstructorParameters<typeof SignalResponse>[0]>['message']>;

/** The client tells participants ("PA") and tracks ("TR") by these prefixes. */
export const newSid = (prefix: 'PA' | 'TR' | 'RM'): string => `${prefix}_${randomBytes(6).toString('hex')}`;

export function send(socket: WebSocket, message: Signal): void {
  if (socket.readyState === socket.OPEN) socket.send(new SignalResponse({ message }).toBinary());
}

export function dismiss(
  socket: WebSocket,
  reason: DisconnectReason,
  action = LeaveRequest_Action.DISCONNECT,
) {
  // The reason must go out before the close, or the client could not tell a dismissal from a
  // broken connection.
  send(socket, { case: 'leave', value: { reason, action } });
  socket.close();
}

/** The media sections of an offer in which the client sends something. */
export function sentMedia(sdp: string): { mid: string; trackId: string }[] {
  // A piece begins right after "m=", as in "audio 9 ...", and port 0 marks a section out of use.
  // From "a=msid:s1 t1" the track id is t1.
  return sdp
    .split(/^m=/m)
    .filter((section) => /^(audio|video) [1-9]/.test(section) && /^a=send(only|recv)/m.test(section))
    .map((section) => ({
      mid: /^a=mid:(\S+)/m.exec(section)?.[1] ?? '',
      trackId: /^a=msid:\S+ (\S+)/m.exec(section)?.[1] ?? '',
    }));
}
