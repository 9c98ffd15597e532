/*
 * Finds out once, at construction, which browser or shell the client runs in, and probes on demand
 * which media devices and permissions it has. A permission request starts with a probe, then takes
 * one of two ways: a browser is made to raise its own question by opening a stream, while the
 * desktop shell is queried over its bridge and the user gets a dialog. In a browser a refusal
 * leads to a notice that names the likely cause, and a second probe reads what was granted. Device
 * lists and permissions are not kept here, so callers get a fresh state with each probe.
 */
import { Injectable, inject } from '@angular/core';
import { TranslateService } from '@ngx-translate/core';
import { NEVER, Observable, fromEvent } from 'rxjs';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
} from '../dialogs/global-dialog-message.service';
import { ShellBridgeService } from '../session/shell-bridge.service';
import { TolvarinService } from '../session/tolvarin.service';
import { Browser, detectBrowser, detectMobile, detectOS, featuresOf } from './browser-detection';

export { Browser } from './browser-detection';

export interface WebRTCSupport {
  hasMicrophone: boolean;
  hasSpeakers: boolean;
  hasWebcam: boolean;
  https: boolean;
  isWebRTCSupported: boolean;
  /**
   * Both permission flags are inferred from whether a listed device shows its id; in the shell,
   * `askInShell` replaces them with the bridge's answers.
   */
  hasMicrophonePermissions: boolean;
  hasWebcamPermissions: boolean;
  isSetSinkIdSupported: boolean;
  isVideoSupportsStreamCapturing: boolean;
  isAudioLevelAvailable: boolean;
  /** Whether the user has just been told why they were refused a device. */
  isRefusalExplained?: boolean;
}

export interface MediaDeviceLists {
  audioInputs: MediaDeviceInfo[];
  videoInputs: MediaDeviceInfo[];
  audioOutputs: MediaDeviceInfo[];
  /**
   * The ids name the device to use for each kind. They are undefined when the list of that kind is
   * empty.
   */
  audioInputId?: string;
  videoInputId?: string;
  audioOutputId?: string;
}

const texts = 'browserSupportService.missingPermissions';
const { Ok, Decline } = ErrorMessageReaction;

/** Where the client runs, and what the machine can do for calls. */
@Injectable({ providedIn: 'root' })
export class BrowserSupportService {
  private readonly session = inject(TolvarinService);
  private readonly shell = inject(ShellBridgeService);
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);

  readonly browser: Browser;
  /**
   * Undefined in the shell, where no user agent is parsed for a version.
   */
  readonly fullVersion: string | undefined;
  readonly majorVersion: number | undefined;
  readonly os = detectOS(navigator.userAgent);
  /** For what depends on fingers or the device. Whether only one pane fits is told by `isNarrow`. */
  readonly isMobileBrowser: boolean;
  readonly isVoipAvailable: boolean;
  readonly isAudioLevelAvailable: boolean;
  /**
   * `navigator.mediaDevices` is absent on pages without a secure context, and `fromEvent` can't
   * listen to nothing. `NEVER` lets subscribers stay subscribed without an event or an end.
   */
  readonly onDeviceChange$: Observable<Event> = navigator.mediaDevices
    ? fromEvent(navigator.mediaDevices, 'devicechange')
    : NEVER;

  constructor() {
    const { isShellApp } = this.shell;
    // The shell is asked first because the user agent can't identify it: no pattern in the
    // detection stands for `ShellApp`.
    const detected = isShellApp ? undefined : detectBrowser(navigator.userAgent);
    this.browser = detected?.browser ?? Browser.ShellApp;
    this.fullVersion = detected?.fullVersion;
    this.majorVersion = detected?.majorVersion;
    this.isMobileBrowser = !isShellApp && detectMobile(navigator.userAgent);
    // The shell has no version here, and 0 is enough for its threshold of 0, so calls are
    // available there.
    const features = featuresOf(this.browser, detected?.majorVersion ?? 0);
    this.isVoipAvailable = features.isVoipAvailable;
    this.isAudioLevelAvailable = features.isAudioLevelAvailable;
  }

  /** Fails when the media devices can't be listed. */
  async getWebRTCSupport(): Promise<WebRTCSupport> {
    // Never attached to the page; it only serves to look up which methods video elements have.
    const video = document.createElement('video');
    const devices = await this.listDevices();
    // Browsers hide the ids until access was granted.
    const last = (kind: MediaDeviceKind) => devices.findLast((device) => device.kind === kind);
    return {
      hasMicrophone: !!last('audioinput'),
      hasSpeakers: !!last('audiooutput'),
      hasWebcam: !!last('videoinput'),
      https: location.protocol === 'https:',
      isWebRTCSupported: 'RTCPeerConnection' in window,
      hasMicrophonePermissions: !!last('audioinput')?.deviceId,
      hasWebcamPermissions: !!last('videoinput')?.deviceId,
      isSetSinkIdSupported: 'setSinkId' in video,
      isVideoSupportsStreamCapturing: 'captureStream' in video || 'mozCaptureStream' in video,
      isAudioLevelAvailable: this.isAudioLevelAvailable,
    };
  }

  async getDevices(): Promise<MediaDeviceLists> {
    const devices = await this.listDevices();
    const ofKind = (kind: MediaDeviceKind) => devices.filter((device) => device.kind === kind);
    // The preferred device may be unplugged or never chosen: then the first of the list is taken,
    // and an empty list gives undefined. With devices "a" and "b", a preference for "b" gives "b"
    // and one for "c" gives "a".
    const choose = (list: MediaDeviceInfo[], preferred: string | null) =>
      (list.find(({ deviceId }) => deviceId === preferred) ?? list[0])?.deviceId;
    const [audioInputs, videoInputs, audioOutputs] = [
      ofKind('audioinput'),
      ofKind('videoinput'),
      ofKind('audiooutput'),
    ];
    const preferred = this.session.preferredDevices;
    return {
      audioInputs,
      videoInputs,
      audioOutputs,
      audioInputId: choose(audioInputs, preferred.audioInputId),
      videoInputId: choose(videoInputs, preferred.videoInputId),
      audioOutputId: choose(audioOutputs, preferred.audioOutputId),
    };
  }

  /** Probes, asks for what is missing and answers what the client then has. */
  async askForPermissionsAndReload(askMic = true, askCam = true): Promise<WebRTCSupport> {
    const support = await this.getWebRTCSupport();
    if (this.shell.isShellApp) return this.askInShell(support);
    // Asking opens a device for a moment, so it never includes one that was not asked for.
    const mic = askMic && !support.hasMicrophonePermissions;
    const cam = askCam && !support.hasWebcamPermissions;
    // Nothing to ask for. `getUserMedia` rejects a request with both flags false, which would be
    // explained to the user as a refusal.
    if (!mic && !cam) return support;
    const isRefusalExplained = await this.triggerAskingForInputPermissions(mic, cam);
    // Probed again because the first result predates the user's answer. The flag lets the caller
    // avoid a second message about the same refusal.
    return { ...(await this.getWebRTCSupport()), isRefusalExplained };
  }

  /**
   * In a browser the flags mean audio and video, in the desktop shell camera and microphone. Answers whether it explains
   * a refusal.
   */
  async triggerAskingForInputPermissions(first: boolean, second: boolean): Promise<boolean> {
    if (this.shell.isShellApp) {
      // The dialog is only opened here: false is returned before the user has answered it.
      this.offerShellPermission(first, second);
      return false;
    }
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: first, video: second });
      // The stream only served to raise the browser's own question.
      for (const track of stream.getTracks()) track.stop();
      return false;
    } catch (error) {
      console.error(
        '[Error]BrowserSupportService.triggerAskingForInputPermissions() got an error trying to get user media.',
        error,
      );
      // Not awaited, so the caller hears of the refusal without waiting for the permission
      // queries. The method handles its own failures, hence no catch here.
      void this.handlePermissionErr(first, second);
      return true;
    }
  }

  /** Explains a refused access: the browser's, the system's, or one that nobody can name. */
  async handlePermissionErr(audio: boolean, video: boolean): Promise<void> {
    try {
      // A browser that doesn't know one of these permission names rejects the query, and the
      // general notice below is shown instead.
      const [camera, microphone] = await Promise.all(
        ['camera', 'microphone'].map((name) => navigator.permissions.query({ name: name as PermissionName })),
      );
      const [camDenied, micDenied] = [camera.state === 'denied', microphone.state === 'denied'];
      // If the browser denies neither device and access still failed, the cause is sought in the
      // system. A state of "prompt" counts as not denied.
      const source = camDenied || micDenied ? 'browser' : 'system';
      // For the browser, only devices that were both asked for and denied are named: with both
      // asked for and just the microphone denied, the result is "mic". For the system nothing
      // tells them apart, so all that were asked for are named.
      const missing =
        source === 'browser' ? missingOf(audio && micDenied, video && camDenied) : missingOf(audio, video);
      // Happens when the denied device is not the one asked for, for example audio alone while
      // only the camera is denied.
      if (!missing) {
        console.error(
          `[Error]BrowserSupportService.handlePermissionErr() Something went wrong trying to process the error message for camera or mic in ${source} related permission handling.`,
          { audio, video, camera: camera.state, microphone: microphone.state },
        );
        // Caught just below, so the user still gets the general notice.
        throw new Error('no text for this refusal');
      }
      void this.dialogs.showNotice(
        DialogMessageKind.info,
        `${texts}.${source}.title`,
        `${texts}.${source}.message.${missing}`,
      );
    } catch (error) {
      console.error(
        '[ERROR]BrowserSupportService.handlePermissionErr() got an error trying to query navigator permissions',
        error,
      );
      void this.dialogs.showNotice(
        DialogMessageKind.info,
        `${texts}.general.title`,
        `${texts}.general.message`,
      );
    }
  }

  private async listDevices(): Promise<MediaDeviceInfo[]> {
    // Without this check the missing API would surface as a bare TypeError. As the method is
    // async, callers see a rejected promise.
    if (!navigator.mediaDevices?.enumerateDevices) throw new Error('This page may not list media devices.');
    return navigator.mediaDevices.enumerateDevices();
  }

  private async askInShell(support: WebRTCSupport): Promise<WebRTCSupport> {
    // Requires the shell: the caller has checked `isShellApp` before.
    const bridge = this.shell.shellBridge!;
    // On other platforms the bridge is not queried and both devices count as granted.
    const asksSystem = ['darwin', 'win32'].includes(bridge.getPlatform());
    const answers = asksSystem
      ? await bridge.hasDevicePermission([{ mediaType: 'camera' }, { mediaType: 'microphone' }])
      : undefined;
    // A device the bridge leaves out of its answer counts as not granted, like one with any other
    // access value.
    const isGranted = (mediaType: string) =>
      !answers || answers.some((answer) => answer.mediaType === mediaType && answer.access === 'granted');
    const [hasWebcamPermissions, hasMicrophonePermissions] = [isGranted('camera'), isGranted('microphone')];
    if (!hasWebcamPermissions || !hasMicrophonePermissions) {
      // Camera comes first here, as the shell reading of the two flags demands; swapping them
      // would ask for the wrong device. Since the dialog is not awaited, the result below holds
      // the permissions from before the user's choice.
      void this.triggerAskingForInputPermissions(!hasWebcamPermissions, !hasMicrophonePermissions);
    }
    return { ...support, hasWebcamPermissions, hasMicrophonePermissions };
  }

  private offerShellPermission(camera: boolean, microphone: boolean): void {
    this.dialogs
      .showMessageWithHtml(
        DialogMessageKind.info,
        `${texts}.DC.title`,
        `${texts}.DC.message`,
        undefined,
        new Map([Ok, Decline].map((reaction) => [reaction, this.label(reaction)])),
      )
      .subscribe((reaction) => {
        if (reaction === Ok) {
          // The outcome is only logged. Whoever needs the new permissions has to probe again.
          void this.shell.shellBridge
            ?.askForDevicePermission(camera, microphone)
            .then((answer) => console.log('get permission response', answer));
        } else {
          console.log(
            '[INFO]BrowserSupportService.triggerAskingForInputPermissions user does not want to grant access to device',
          );
        }
      });
  }

  private label(reaction: ErrorMessageReaction): string {
    return this.translate.instant(`globalError.action.${reaction}`) as string;
  }
}

/**
 * The result is the last part of a translation key, so these words must match the keys under
 * `message`. Undefined means there is no device to name.
 */
function missingOf(microphone: boolean, camera: boolean): 'cameraAndMic' | 'camera' | 'mic' | undefined {
  if (microphone && camera) return 'cameraAndMic';
  if (camera) return 'camera';
  return microphone ? 'mic' : undefined;
}
