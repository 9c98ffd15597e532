export interface DroppedFiles {
  files: File[];
  /** Names of the files and folders that could not be read. */
  unreadable: string[];
}

let isFromHere = false;

addEventListener('dragstart', ({ target, defaultPrevented }) => {
  if (defaultPrevented) return;
  isFromHere = true;
  // An element that was removed during the drag still hears of its end, but the window does not.
  target!.addEventListener('dragend', () => (isFromHere = false), { once: true });
});

/** Whether files are dragged into the page. The browser also adds one to the drag of any picture that the page shows. */
export const bringsFiles = (transfer: DataTransfer | null): transfer is DataTransfer =>
  !isFromHere && !!transfer?.types.includes('Files');

/** All files of a drop, those in folders included, as one flat list. */
export async function readDroppedFiles(transfer: DataTransfer): Promise<DroppedFiles> {
  // The items can only be asked while the drop event runs, so nothing is awaited before this line.
  const reads = [...transfer.items].map((item) => {
    const entry = item.webkitGetAsEntry();
    if (entry) return readEntry(entry);
    // A file that does not lie on a disk, such as a picture from another page, has no entry.
    const file = item.getAsFile();
    return { files: file ? [file] : [], unreadable: [] };
  });
  return merge(await Promise.all(reads));
}

async function readEntry(entry: FileSystemEntry): Promise<DroppedFiles> {
  try {
    if (entry.isDirectory) {
      const children = await childrenOf(entry as FileSystemDirectoryEntry);
      return merge(await Promise.all(children.map(readEntry)));
    }
    const file = await new Promise<File>((resolve, reject) =>
      (entry as FileSystemFileEntry).file(resolve, reject),
    );
    return { files: [file], unreadable: [] };
  } catch {
    return { files: [], unreadable: [entry.name] };
  }
}

/** A reader hands out its entries in batches, and an empty one at the end. */
async function childrenOf(folder: FileSystemDirectoryEntry): Promise<FileSystemEntry[]> {
  const reader = folder.createReader();
  const children: FileSystemEntry[] = [];
  for (;;) {
    const batch = await new Promise<FileSystemEntry[]>((resolve, reject) =>
      reader.readEntries(resolve, reject),
    );
    if (!batch.length) return children;
    children.push(...batch);
  }
}

const merge = (results: DroppedFiles[]): DroppedFiles => ({
  files: results.flatMap(({ files }) => files),
  unreadable: results.flatMap(({ unreadable }) => unreadable),
});
