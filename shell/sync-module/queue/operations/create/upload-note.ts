/** The end of an upload, which a later comparison repeats if an answer was lost or the process was killed. */
import { conflictName, nameOf } from '../../../filetree/names';
import type { CloudPlace, File } from '../../../models/records';
import { isForbidden, Refusal } from '../../../services/api-client';
import type { UploadNote } from '../../../sync-base';
import type { SyncRoot } from '../../../sync-root';

const MAX_REFUSALS = 3;

export async function findUploaded(
  root: SyncRoot,
  note: UploadNote,
  signal: AbortSignal,
): Promise<File | undefined> {
  const files = await root.filesIn(note.folderId, signal, 'afresh');
  const isStored = ({ id, name }: File) => id === note.stored?.id && name === note.stored.name;
  return files.find((file) => file.md5 === note.md5 && (file.name === nameOf(note.path) || isStored(file)));
}

/** Makes the uploaded file the base, and only then deletes the version that it replaces. */
export async function finishUpload(root: SyncRoot, note: UploadNote, uploaded: File, signal: AbortSignal) {
  const { path, md5, localId, replaces } = note;
  if (uploaded.name !== nameOf(path))
    root.base.setUploadNote(path, { ...note, stored: { id: uploaded.id, name: uploaded.name } });
  root.base.insert({ path, md5, localId, cloudId: uploaded.id });
  if (replaces) await takePlaceOf(replaces, root, note, uploaded, signal);
  root.base.setUploadNote(path, null);
}

async function takePlaceOf(
  old: CloudPlace,
  root: SyncRoot,
  note: UploadNote,
  uploaded: File,
  signal: AbortSignal,
) {
  const service = root.syncService.file;
  const name = nameOf(note.path);
  // A server that replaces a file of the same name may answer the old id.
  const others = (await root.filesIn(note.folderId, signal, 'afresh')).filter(({ id }) => id !== uploaded.id);
  const isOld = (file: File) => file.id === old.id && file.name === old.name && file.md5 === old.md5;
  try {
    if (others.some(isOld)) await service.delete(old.id, signal);
  } catch (error) {
    // Somebody else's version stays beside the new one.
    if (isForbidden(error)) return;
    throw error;
  }

  const namesakes = others.filter((file) => file.name === name && !isOld(file));
  if (uploaded.name !== name) {
    // The server gave it another name because the old version was in the way.
    if (!namesakes.length) await service.rename(uploaded.id, name, signal);
  } else if (namesakes.some(({ id }) => id < uploaded.id && !note.knownIds.includes(id))) {
    // Of two devices that uploaded an edit at the same time, the later one has the conflict copy.
    await service.rename(uploaded.id, conflictName(name, root.environment.now()), signal);
    root.cloudWatcher.demandComparison();
  }
}

/** Finds out what became of an upload that did not end in order. */
export async function settleUpload(root: SyncRoot, note: UploadNote, signal: AbortSignal): Promise<void> {
  try {
    const uploaded = await findUploaded(root, note, signal);
    if (uploaded) return await finishUpload(root, note, uploaded, signal);
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    // Giving up costs a needless copy at worst, while waiting holds up the whole sync.
    const refusals = (note.refusals ?? 0) + 1;
    if (!isForbidden(error) && refusals < MAX_REFUSALS) {
      root.base.setUploadNote(note.path, { ...note, refusals });
      throw error;
    }
  }
  root.base.setUploadNote(note.path, null);
}
