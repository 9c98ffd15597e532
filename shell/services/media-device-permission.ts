/*
 * Answers two requests of the page: which access the system grants to each listed device, and
 * whether the user lets the program use camera and microphone. The first only looks access up, the
 * second may prompt and, on a refusal, opens the system's privacy settings. One table of settings
 * addresses serves both, as its keys also tell which platforms can be queried.
 */
import { IPCCalls } from '@base/ipc-calls';
import type { MediaPermission } from '@base/shell-bridge';
import { flag, listOf, oneOf, record } from '../bridge/checks';
import type { Host } from '../host';
import type { Logger } from './logger';

const PRIVACY_SETTINGS: Partial<Record<NodeJS.Platform, { camera: string; microphone: string }>> = {
  darwin: {
    camera: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Camera',
    microphone: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone',
  },
  win32: { camera: 'ms-settings:privacy-webcam', microphone: 'ms-settings:privacy-microphone' },
};

const isQuery = listOf(record({ mediaType: oneOf('camera', 'microphone', 'screen') }));

/** What the operating system lets the program use of camera, microphone and screen. */
export class MediaDevicePermission {
  constructor(
    private readonly host: Host,
    private readonly logger: Logger,
  ) {
    host.messages.request(IPCCalls.RMHasDevicePermission, [isQuery], (devices) => this.query(devices));
    host.messages.request(IPCCalls.RMGetDevicePermission, [flag, flag], (camera, microphone) =>
      this.ask(camera, microphone),
    );
  }

  private query(devices: MediaPermission[]): MediaPermission[] {
    const { runtime, system } = this.host;
    if (system.platform in PRIVACY_SETTINGS)
      return devices.map((device) => ({ ...device, access: runtime.mediaAccess(device.mediaType) }));
    this.logger.write(`[ERROR] hasDevicePermission: platform is not supported: ${system.platform}`);
    // The devices go back without an access member, so the page can tell this from a refusal.
    return devices;
  }

  private async ask(needsCamera: boolean, needsMicrophone: boolean): Promise<boolean> {
    const { runtime, system } = this.host;
    // Both devices are asked for, one after the other, even if the page needs just one.
    const hasCamera = await runtime.askForMediaAccess('camera');
    const hasMicrophone = await runtime.askForMediaAccess('microphone');
    // Only a needed device counts as refused. If both are, camera wins and a single settings page
    // opens.
    const refused =
      needsCamera && !hasCamera ? 'camera' : needsMicrophone && !hasMicrophone ? 'microphone' : null;
    const settings = refused && PRIVACY_SETTINGS[system.platform]?.[refused];
    if (settings) await runtime.openExternal(settings);
    return !refused;
  }
}
