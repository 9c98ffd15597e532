/*
 * Turns a nested description of folders into rows and stored contents in the personal storages of
 * two people. fillStorages starts at the top of each storage, and fillFolder calls itself for
 * every folder inside. A folder is added before its contents, because they need its id as their
 * parent, and a file's row before its bytes, which are stored under the row's id.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { parse } from 'node:path';
import { spaceOf, type Space } from '../files/tables';
import type { State } from '../kernel/state';
import { unixNow } from '../kernel/clock';
import type { Demo } from './demo';

/**
 * An object is a folder and a number a file, which is how fillFolder tells them apart. An empty
 * object makes an empty folder, such as "Shift plans".
 */
interface Folder {
  [name: string]: Folder | number;
}

/** Personal storages by their owner. A number is a file's age in hours. */
const STORAGES: Record<string, Folder> = {
  lene: {
    Projects: {
      'Control room': {
        Cabling: { 'Desk plan.png': 220 },
        'Shift plans': {},
        'Cutover checklist.pdf': 3,
        'Video wall.png': 20,
        'Gateway settings.zip': 27,
      },
    },
    Minutes: { 'Protokoll.pdf': 150 },
    'East line at sunrise.jpg': 6,
    'Flight along the east line.webm': 30,
    'Cutover checklist.pdf': 52,
    'Fault alarm.wav': 75,
    'Radio channels.txt': 140,
  },
  mara: {
    Plans: { 'Desk plan.png': 90 },
    'Radio channels.txt': 48,
  },
};

/**
 * Every extension used above needs an entry: addFile calls startsWith on the result and would
 * throw without one.
 */
const MIME_TYPES: Record<string, string> = {
  jpg: 'image/jpeg',
  png: 'image/png',
  webm: 'video/webm',
  wav: 'audio/wav',
  pdf: 'application/pdf',
  zip: 'application/zip',
  txt: 'text/plain',
};
/**
 * Chosen by extension, not measured, so a new picture has to have the size given here. Kinds
 * without an entry are stored with null.
 */
const DIMENSIONS: Record<string, { width: number; height: number } | undefined> = {
  jpg: { width: 1800, height: 1200 },
  png: { width: 792, height: 384 },
  webm: { width: 640, height: 360 },
};
const HOUR = 3600;

interface Place {
  space: Space;
  folderId: number;
  ownerId: number;
}

/** Folders and a file of every kind that the viewer shows. */
export async function fillStorages({ state, userIds }: Demo): Promise<void> {
  for (const [name, folder] of Object.entries(STORAGES)) {
    const ownerId = userIds.get(name)!;
    await fillFolder(state, { space: spaceOf('personal', ownerId), folderId: 0, ownerId }, folder);
  }
}

async function fillFolder(state: State, place: Place, folder: Folder): Promise<void> {
  const { space, folderId: parent_id, ownerId: creator } = place;
  for (const [name, entry] of Object.entries(folder)) {
    if (typeof entry === 'number') await addFile(state, place, name, entry);
    else {
      // The first folder in the state is 300 hours old, the next 317. Even the youngest is thus
      // older than the oldest file, at about 223 hours.
      const created = unixNow() - (300 + 17 * state.folders.size) * HOUR;
      const { id } = state.folders.add({ name, space, parent_id, creator, created });
      await fillFolder(state, { ...place, folderId: id }, entry);
    }
  }
}

/**
 * The source is found by name alone, wherever the file lies in the storage. Both copies of
 * "Cutover checklist.pdf" read the same source but get rows and contents of their own.
 */
async function addFile(state: State, place: Place, name: string, hours: number): Promise<void> {
  const read = (path: string) => readFile(new URL(`./files/${path}`, import.meta.url));
  const ext = parse(name).ext.slice(1);
  const mime = MIME_TYPES[ext];
  const content = await read(name);
  // Previews are JPEGs whatever the picture is: "Desk plan.png" needs "previews/Desk plan.jpg",
  // and a missing one makes the filling fail.
  const preview = mime.startsWith('image/') ? await read(`previews/${parse(name).name}.jpg`) : undefined;
  // The additional 47 seconds for each hour keep upload times off the full hour: an age of 3 gives
  // 10,941 seconds, or 3:02:21 hours.
  const file = state.files.add({
    name,
    ext,
    mime,
    space: place.space,
    folder_id: place.folderId,
    owner_id: place.ownerId,
    size_byte: content.length,
    uploaded: unixNow() - hours * (HOUR + 47),
    last_download: null,
    times_downloaded: 0,
    md5: createHash('md5').update(content).digest('hex'),
    dimensions: DIMENSIONS[ext] ?? null,
    encrypted: false,
    e2e_iv: null,
    preview: preview && `data:image/jpeg;base64,${preview.toString('base64')}`,
  });
  await state.contents.write(file.id, content);
}
