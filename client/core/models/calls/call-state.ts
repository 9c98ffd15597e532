/**
 * Names the stages of a call, from idle through ringing and connecting to its different endings.
 */
export enum InternalCallState {
  Idle = 'idle',
  Creating = 'creating',
  Initialising = 'initialising',
  Ringing = 'ringing',
  Connecting = 'connecting',
  Connected = 'connected',
  Disconnected = 'disconnected',
  Occupied = 'occupied',
  Closed = 'closed',
  Decline = 'decline',
  Declined = 'declined',
  Quit = 'quit',
}
