import {
  Browser,
  type BrowserSupportService,
  type WebRTCSupport,
} from '@core/services/browser-support.service';
import { CallError, CallType } from './call-enums';

/**
 * Asks for what a call needs and this machine has: without a camera, a browser asked for both gives no microphone either.
 * Null when the devices can't be listed.
 */
export async function askForDevices(
  support: BrowserSupportService,
  type: CallType,
): Promise<WebRTCSupport | null> {
  try {
    const { hasMicrophone, hasWebcam } = await support.getWebRTCSupport();
    return await support.askForPermissionsAndReload(hasMicrophone, hasWebcam && type === CallType.Video);
  } catch {
    return null;
  }
}

/** What keeps this machine from taking part in a call, if anything. */
export function findDeviceError(found: WebRTCSupport, type: CallType, browser: Browser): CallError | null {
  const isShell = browser === Browser.ShellApp;
  if (!found.isWebRTCSupported) return CallError.WebRTCNotSupported;
  if (!found.hasMicrophone) return CallError.NoConnectedMicrophone;
  if (!found.hasMicrophonePermissions)
    return isShell ? CallError.NoAccessToMicrophoneDC : CallError.NoAccessToMicrophone;
  if (type === CallType.Audio) return null;
  if (!found.hasWebcam) return CallError.NoConnectedWebcam;
  if (!found.hasWebcamPermissions) return isShell ? CallError.NoAccessToWebcamDC : CallError.NoAccessToWebcam;
  return null;
}

/** Placing a call also needs a speaker, in the browsers that list theirs. On phones not all do. */
export function findCallerError(
  found: WebRTCSupport,
  type: CallType,
  { browser, isMobileBrowser }: BrowserSupportService,
): CallError | null {
  const listsSpeakers = browser === Browser.ShellApp || (browser === Browser.Chrome && !isMobileBrowser);
  if (found.isWebRTCSupported && listsSpeakers && !found.hasSpeakers) return CallError.NoConnectedSpeaker;
  return findDeviceError(found, type, browser);
}
