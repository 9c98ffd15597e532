export { SocketEvent } from '@base/protocol/push-events';

/** Events of the connection's manager, all raised on this side. */
export enum SocketManagerEvent {
  Reconnect = 'reconnect',
  ReconnectAttempt = 'reconnect_attempt',
  ReconnectError = 'reconnect_error',
  ReconnectFailed = 'reconnect_failed',
  Close = 'close',
  Error = 'error',
  Open = 'open',
}

/** One event as it arrived, with its arguments in order. */
export interface SocketEventRecord {
  type: string;
  payload: any[];
}
