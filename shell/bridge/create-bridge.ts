/*
 * Builds the functions that a page calls and turns most of them into messages on the channel it is
 * given; a few answer from the process info or change listeners without sending anything. Outgoing
 * calls pass their name and arguments on as a notice, a request or a blocking message. Incoming
 * messages go through one map of registrations, which the functions that add and remove listeners
 * share. The first listener for a name opens the channel for it, and from then on the channel
 * stays open while the list in the map changes.
 */
import { type IPCCall, IPCCalls } from '@base/ipc-calls';
import type { ShellBridge, ShellProcessInfo, Unsubscribe } from '@base/shell-bridge';

/** The capture window's only message. */
export const TAKE_SCREENSHOT = 'take-screenshot';

/** The page's end of a runtime's messages. */
export interface Channel {
  /**
   * Yields nothing, so the page does not learn here whether the message was handled.
   */
  notice(name: string, args: unknown[]): void;
  request(name: string, args: unknown[]): Promise<any>;
  /**
   * The answer itself comes back, not a promise.
   */
  blocking(name: string, args: unknown[]): any;
  /** Called at most once for each name. */
  listen(name: string, receiver: (args: unknown[]) => void): void;
}

export interface CaptureBridge {
  takeScreenshot(): void;
}

type Listener = (...args: any[]) => void;

/**
 * The pixel ratio is read at the moment of the call, so a window that has moved to another display
 * sends the ratio it has there.
 */
export const createCaptureBridge = (channel: Channel): CaptureBridge => ({
  takeScreenshot: () => channel.notice(TAKE_SCREENSHOT, [devicePixelRatio]),
});

/** Runs in the page, before the page's own scripts. */
export function createShellBridge(channel: Channel, info: ShellProcessInfo): Required<ShellBridge> {
  // A name stays in the map once it is there, if need be with an empty list: its presence says
  // that the channel already listens for it. The wrapping object gives two registrations of one
  // function separate identities.
  const registrations = new Map<IPCCall, { listener: Listener }[]>();

  // Filled in three steps: calls('request')(name)(1, 2) ends as channel.request(name, [1, 2]).
  // Calling through channel[kind] keeps the channel as "this".
  const calls =
    (kind: 'notice' | 'request' | 'blocking') =>
    (name: IPCCall) =>
    (...args: unknown[]) =>
      channel[kind](name, args);
  const [notice, request, blocking] = [calls('notice'), calls('request'), calls('blocking')];

  // Stores a shortened copy and keeps the key. Deleting the key would make the next listener call
  // channel.listen a second time for the same name. As the old array is left untouched, a delivery
  // under way still reaches all the listeners it began with, even if one of them removes itself. A
  // name without registrations is passed over.
  function remove(name: IPCCall, isMeant: (registration: { listener: Listener }) => boolean): void {
    const held = registrations.get(name);
    if (held)
      registrations.set(
        name,
        held.filter((one) => !isMeant(one)),
      );
  }

  const listener =
    (name: IPCCall) =>
    (listener: Listener): Unsubscribe => {
      // The receiver looks the list up anew at each message, so it serves listeners that are added
      // later. The entry exists by then, because it is set right below in the same run and is not
      // deleted afterwards.
      if (!registrations.has(name))
        channel.listen(name, (args) => registrations.get(name)!.forEach((one) => one.listener(...args)));
      const registration = { listener };
      registrations.set(name, [...(registrations.get(name) ?? []), registration]);
      // Goes by the registration and not by the function: if one function was added twice, this
      // takes away one of the two. A second call finds nothing more to remove.
      return () => remove(name, (one) => one === registration);
    };

  return {
    getMachineIDSync: blocking(IPCCalls.RMGetMachineId),
    openDevTools: notice(IPCCalls.RMOpenDevTools),
    closeDevTools: notice(IPCCalls.RMCloseDevTools),
    toggleDevTools: notice(IPCCalls.RMToggleDevTools),
    signalUploaderReady: notice(IPCCalls.RMUploaderReady),
    storeProxyConfig: request(IPCCalls.RMStoreProxyConfig),
    isDarwin: () => info.platform === 'darwin',
    getPlatform: () => info.platform,
    getRegistryValueSync: blocking(IPCCalls.RMGetRegistryValue),
    activateAutolauncher: notice(IPCCalls.RMActivateAutolauncher),
    deactivateAutolauncher: notice(IPCCalls.RMDeactivateAutolauncher),
    onOpenSettings: listener(IPCCalls.MROpenSettings),
    activateScreenshotMode: notice(IPCCalls.RMActivateScreenshotMode),
    onScreenshotTaken: listener(IPCCalls.MRScreenshotTaken),
    removeScreenshotTakenListeners: () => remove(IPCCalls.MRScreenshotTaken, () => true),
    getAutolauncherState: blocking(IPCCalls.RMGetAutolauncherState),
    openSysDialog: request(IPCCalls.RMOpenSysDialog),
    checkSyncFolderRelationAndSize: request(IPCCalls.RMCheckSyncFolderRelationAndSize),
    setSyncFolder: request(IPCCalls.RMSetFolderSync),
    moveLocalSyncPath: request(IPCCalls.RMMoveLocalSyncPath),
    updateCachedQuota: notice(IPCCalls.RMUpdateCachedQuota),
    onUpdateAvailable: listener(IPCCalls.MRUpdateAvailable),
    onUpdateNotAvailable: listener(IPCCalls.MRUpdateNotAvailable),
    onUpdateError: listener(IPCCalls.MRUpdateError),
    checkForUpdates: notice(IPCCalls.RMCheckForUpdate),
    installUpdate: notice(IPCCalls.RMInstallUpdate),
    showNotification: notice(IPCCalls.RMShowNotification),
    closeNotification: notice(IPCCalls.RMCloseNotification),
    focusWindow: notice(IPCCalls.RMFocusMainWindow),
    onHangUp: listener(IPCCalls.MRHangUp),
    onNotificationClicked: listener(IPCCalls.MRNotifyIconClick),
    onNotificationReply: listener(IPCCalls.MRNotifyIconReply),
    setInternetStatus: notice(IPCCalls.RMSetInternetStatus),
    onUpdateSyncProgress: listener(IPCCalls.MRUpdateSyncProgress),
    removeAllListeners: (name) => remove(name, () => true),
    // Goes by the function, so all registrations of it under this name disappear together.
    removeListener: (name, listener) => remove(name, (one) => one.listener === listener),
    removeSyncFolder: notice(IPCCalls.MRRemoveSyncStatus),
    resumeFileSync: notice(IPCCalls.RMResumeFileSync),
    cancelFileSync: notice(IPCCalls.RMCancelFileSync),
    pauseFileSync: notice(IPCCalls.RMPauseFileSync),
    getSyncedFolders: request(IPCCalls.RMGetSyncedFolders),
    getCurrentSyncFiles: request(IPCCalls.RMGetCurrentSyncFiles),
    onSyncFileAdded: listener(IPCCalls.MRSyncFileAdded),
    signalLogout: notice(IPCCalls.RMTolvarinLogout),
    setBadgeCount: notice(IPCCalls.RMSetBadgeCount),
    updateBadgeCount: notice(IPCCalls.RMUpdateBadge),
    saveFile: notice(IPCCalls.RMAddDownloadItem),
    onFileSaved: listener(IPCCalls.MRFileSaved),
    openSavedFile: request(IPCCalls.RMOpenSavedFile),
    showSavedFile: request(IPCCalls.RMShowSavedFile),
    useOauth: notice(IPCCalls.RMOauthAuthentication),
    onOauthSuccess: listener(IPCCalls.MROauthAuthSuccess),
    onOauthError: listener(IPCCalls.MROauthAuthError),
    log: notice(IPCCalls.RMWriteToLog),
    // A copy, so that a page that changes the result does not change what isDarwin and getPlatform
    // read.
    getInfo: () => structuredClone(info),
    getMediaSources: request(IPCCalls.RMGetMediaSources),
    getLogs: request(IPCCalls.RMGetLogs),
    getPerformanceMetrics: request(IPCCalls.RMGetPerformanceMetrics),
    askForDevicePermission: request(IPCCalls.RMGetDevicePermission),
    hasDevicePermission: request(IPCCalls.RMHasDevicePermission),
  };
}
