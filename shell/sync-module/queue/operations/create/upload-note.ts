/** The end of an upload, which a later comparison repeats if an answer was lost or the process was killed. */
import { conflictName, nameOf } from '../../../filetree/names';
import type { File } from '../../../models/records';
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
  return files.find(({ name, md5 }) => name === nameOf(note.path) && md5 === note.md5);
}

/** Makes the uploaded file the base, and only then deletes the version that it replaces. */
export async function finishUpload(root: SyncRoot, note: UploadNote, uploaded: File, signal: AbortSignal) {
  const { path, md5, localId, replaces } = note;
  root.base.insert({ path, md5, localId, cloudId: uploaded.id });
  if (replaces) {
    const service = root.syncService.file;
    const others = (await root.filesIn(note.folderId, signal, 'afresh')).filter(
      ({ id }) => id !== uploaded.id,
    );
    if (
      others.some(
        (file) => file.id === replaces.id && file.name === replaces.name && file.md5 === replaces.md5,
      )
    )
      await service.delete(replaces.id, signal).catch((error: unknown) => {
        // Somebody else's version then stays beside the new one.
        if (!isForbidden(error)) throw error;
      });
    // Of two devices that uploaded an edit at the same time, the later one has the conflict copy.
    if (
      others.some(({ id, name }) => name === uploaded.name && id < uploaded.id && !note.knownIds.includes(id))
    )
      await service.rename(uploaded.id, conflictName(uploaded.name, root.environment.now()), signal);
  }
  root.base.setUploadNote(path, null);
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
