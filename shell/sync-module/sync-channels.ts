/*
 * Wires the sync engine to its surroundings: the page sends messages, each argument is checked,
 * and a matching engine method does the work. In the other direction the engine reports through
 * two callbacks, one that passes events to the window and one that turns news into desktop
 * notifications. The handlers share a set of folders picked in the shell's dialog, so a folder has
 * to pass through that dialog before a request can check, sync or move to it.
 */
import { basename, join } from 'node:path';
import { IPCCalls } from '@base/ipc-calls';
import { count, either, flag, optional, record, text, webAddress } from '../bridge/checks';
import type { Host } from '../host';
import type { Configuration } from '../services/configuration';
import type { Localization } from '../services/localization';
import type { Proxy } from '../services/proxy';
import type { TolvarinWindow } from '../window/tolvarin-window';
import type { SyncOptions } from './environment';
import { idOf } from './models/records';
import { SyncEngine } from './sync-engine';
import { SyncLogger } from './sync-logger';

const id = either(count, text);

/** Makes the shell's one engine and connects it with the page. */
export function serveSync(
  { messages, runtime, system, paths, settings }: Host,
  window: TolvarinWindow,
  proxy: Proxy,
  configuration: Configuration,
  localization: Localization,
): SyncEngine {
  // Must precede the engine, whose constructor already writes to the log.
  SyncLogger.file = paths.syncLog;
  const engine = new SyncEngine({
    databaseFile: paths.syncDatabase,
    platform: system.platform,
    times: settings['syncTimes'] as SyncOptions['times'],
    // A function, so the configuration is read when it is needed and not fixed at this moment.
    proxy: () => proxy.config,
    // Without a window the event is dropped and the engine carries on.
    notify: (channel, ...args) => window.window?.send(channel, ...args),
    tell(news, path, file) {
      const texts = localization.translation;
      const [title, text] = {
        encrypted: [texts.syncEnded, texts.syncEndedByEncryption],
        missing: [texts.syncHeldUp, texts.syncFolderMissing],
        unregistered: [texts.syncEnded, texts.syncFolderUnregistered],
        switchedOff: [texts.syncEnded, texts.syncSwitchedOff],
        loggedOut: [texts.syncEnded, texts.syncEndedByLogout],
        unknown: [texts.syncEnded, texts.syncFolderUnknown],
        diskFull: [texts.syncDiskFull, texts.syncWaitsForSpace],
        unanswered: [texts.syncHeldUp, texts.syncUnanswered],
        unreadable: [texts.syncHeldUp, texts.syncListingUnreadable],
        noAccess: [texts.syncHeldUp, texts.syncNoAccess],
        badName: [texts.syncBadName, texts.syncBadNameStays],
        badNames: [texts.syncBadName, texts.syncBadNamesStay],
        storageFull: [texts.syncStorageFull, texts.syncWaitsForStorage],
      }[news];
      // The user looks for a missing folder, and needs its whole path. A Windows drive has no name but its path.
      const folder = news === 'missing' ? path : basename(path) || path;
      // One pass with a replacer function: a folder called "FILES" is inserted as it is, its
      // "FILE" is not replaced again, and "$&" in a name has no special meaning.
      const body = text.replace(/FOLDER|FILE/g, (word) => (word === 'FILE' ? file! : folder));
      window.createDesktopNotification(
        configuration.pushIconPath,
        title,
        body,
        `sync ${news} ${join(path, file ?? '')}`,
        false,
      );
    },
  });
  /** What the shell's own dialog has returned in this run. A script in the page could name any other folder. */
  const chosen = new Set<unknown>();
  // Compares exact strings, so another spelling of a chosen folder, such as one with an added
  // trailing slash, is refused.
  const chosenFolder = (path: unknown): path is string => chosen.has(path);
  // A typeId of "12" becomes 12; a missing, zero or non-numeric one becomes null, for which the
  // engine puts in the signed-in user's id.
  const target = (folderId: number, path: string, type?: string | null, typeId?: number | string | null) => ({
    folderId: idOf(folderId),
    path,
    type: type ?? undefined,
    typeId: Number(typeId) || null,
  });

  // Repeats are harmless: the engine ignores a client secret it already has, while a different one
  // ends the running session first.
  messages.notice(
    IPCCalls.RMUploaderReady,
    [record({ id }), webAddress, text, text],
    (user, baseUrl, clientSecret, deviceId) =>
      engine.onUploadReady({ userId: idOf(user.id), baseUrl, clientSecret, deviceId }),
  );
  messages.notice(IPCCalls.RMTolvarinLogout, [], () => {
    engine.onLogout();
    // It holds people's pictures.
    return Promise.all([runtime.clearCache(), configuration.renewMachineId()]);
  });
  messages.notice(IPCCalls.RMSetInternetStatus, [flag], (connected) => engine.setInternetStatus(connected));
  messages.notice(IPCCalls.RMUpdateCachedQuota, [], () => engine.updateQuota());

  // If nothing is picked or no window exists, the page gets back the path it showed. That path is
  // not added to the chosen ones.
  messages.request(IPCCalls.RMOpenSysDialog, [optional(text)], async (shown) => {
    const path = window.window && (await runtime.chooseFolder(window.window, shown ?? ''));
    if (path) chosen.add(path);
    return path || shown;
  });
  messages.request(
    IPCCalls.RMCheckSyncFolderRelationAndSize,
    [chosenFolder, optional(count)],
    (path, cloudId) => engine.checkFolder(path, cloudId),
  );
  const isFolderToSync = record({
    folderId: count,
    path: chosenFolder,
    type: optional(text),
    typeId: optional(id),
  });
  messages.request(IPCCalls.RMSetFolderSync, [isFolderToSync], ({ folderId, path, type, typeId }) =>
    engine.setSyncStatus(target(folderId, path, type, typeId)),
  );
  // The sync is found by cloudId. The old path needs no earlier choice, as it only decides between
  // moving and registering anew, and appears in the log.
  messages.request(
    IPCCalls.RMMoveLocalSyncPath,
    [text, chosenFolder, count, optional(text), optional(id)],
    (oldPath, newPath, cloudId, type, typeId) =>
      engine.moveSync(oldPath, target(cloudId, newPath, type, typeId)),
  );
  // This id is that of the cloud folder, not of the registration.
  messages.notice(IPCCalls.MRRemoveSyncStatus, [record({ id: count })], (folder) =>
    engine.removeSync(folder.id),
  );

  messages.request(IPCCalls.RMGetSyncedFolders, [], () => engine.getSyncedFolders());
  // Fails when nobody is signed in, whereas the list of synced folders is then just empty.
  messages.request(IPCCalls.RMGetCurrentSyncFiles, [], () => engine.getCurrentSyncFiles());
  // An empty path pauses the waiting uploads of all active syncs.
  messages.notice(IPCCalls.RMPauseFileSync, [text], (path) => engine.controlUpload(path, 'pause'));
  messages.notice(IPCCalls.RMResumeFileSync, [text], (path) => engine.controlUpload(path, 'resume'));
  messages.notice(IPCCalls.RMCancelFileSync, [text], (path) => engine.controlUpload(path, 'cancel'));
  return engine;
}
