import { GlobalErrorKey } from '@core/dialogs/global-error-key';
export { CallType } from '@base/protocol/states';

export enum CallDirection {
  Outgoing = 'outgoing',
  Incoming = 'incoming',
}

/** The server's view of a call. Only a created one may ring. */
export enum CallStatus {
  Idle = 'idle',
  Initialising = 'initialising',
  Waiting = 'waiting',
  Connecting = 'connecting',
  InProgress = 'in_progress',
  Canceled = 'canceled',
  Error = 'error',
  Created = 'created',
  Accepted = 'accepted',
  Declined = 'declined',
  Missed = 'missed',
  Ended = 'ended',
}

export enum CallReaction {
  Accept = 'accept',
  Decline = 'decline',
  Hangup = 'hangup',
}

/** "DC" marks the desktop app, where access is granted in the system's settings. */
export enum CallError {
  Unknown = 'unknown',
  ConnectionLost = 'connectionLost',
  CouldNotCreateOnServer = 'couldNotCreateOnServer',
  NotReachable = 'notReachable',
  WebRTCNotSupported = 'webRTCNotSupported',
  NoConnectedSpeaker = 'noConnectedSpeaker',
  NoConnectedMicrophone = 'noConnectedMicrophone',
  NoConnectedWebcam = 'noConnectedWebcam',
  NoAccessToMicrophone = 'noAccessToMicrophone',
  NoAccessToWebcam = 'noAccessToWebcam',
  NoAccessToMicrophoneDC = 'noAccessToMicrophoneDC',
  NoAccessToWebcamDC = 'noAccessToWebcamDC',
  AccessToInputDevice = 'accessToInputDevice',
  BrowserNotSupported = 'browserNotSupported',
}

export const errorDialogs: Readonly<Record<CallError, GlobalErrorKey>> = {
  [CallError.Unknown]: GlobalErrorKey.CallErrorUnknown,
  [CallError.ConnectionLost]: GlobalErrorKey.CallErrorConnectionLost,
  [CallError.CouldNotCreateOnServer]: GlobalErrorKey.CallErrorCouldNotCreateOnServer,
  [CallError.NotReachable]: GlobalErrorKey.CallErrorNotReachable,
  [CallError.WebRTCNotSupported]: GlobalErrorKey.CallErrorBrowserNotSupported,
  [CallError.NoConnectedSpeaker]: GlobalErrorKey.CallErrorNoConnectedSpeaker,
  [CallError.NoConnectedMicrophone]: GlobalErrorKey.CallErrorNoConnectedMicrophone,
  [CallError.NoConnectedWebcam]: GlobalErrorKey.CallErrorNoConnectedWebcam,
  [CallError.NoAccessToMicrophone]: GlobalErrorKey.CallErrorNoAccessToMicrophone,
  [CallError.NoAccessToWebcam]: GlobalErrorKey.CallErrorNoAccessToWebcam,
  [CallError.NoAccessToMicrophoneDC]: GlobalErrorKey.CallErrorNoAccessToMicrophoneDC,
  [CallError.NoAccessToWebcamDC]: GlobalErrorKey.CallErrorNoAccessToWebcamDC,
  [CallError.AccessToInputDevice]: GlobalErrorKey.CallErrorAccessInputDevice,
  [CallError.BrowserNotSupported]: GlobalErrorKey.CallErrorBrowserNotSupported,
};
