/*
 * Reads a sample file from disk and stores it for a chat as a record, its content and, if an
 * access key is given, the file's own key in wrapped form. The record comes first, because content
 * and key are filed under its id.
 */
import { createCipheriv, createHash, randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { placeOfChat, type ChatRecord } from '../chats/tables';
import type { State } from '../kernel/state';

interface DemoFile {
  name: string;
  mime: string;
  dimensions?: { width: number; height: number };
}

const picture = { width: 792, height: 384 };
const FILES: Record<string, DemoFile> = {
  'desk-plan': { name: 'Desk plan.png', mime: 'image/png', dimensions: picture },
  'plan-wall': { name: 'Video wall.png', mime: 'image/png', dimensions: picture },
  checklist: { name: 'Cutover checklist.pdf', mime: 'application/pdf' },
  minutes: { name: 'Protokoll.pdf', mime: 'application/pdf' },
};

/** Stores an attachment as the sender's client would: encrypted when the chat is. Returns its id. */
export async function addFile(
  state: State,
  chat: Readonly<ChatRecord>,
  ownerId: number,
  key: string,
  time: number,
  accessKey: Uint8Array | undefined,
): Promise<number> {
  // `key` must be one in `FILES`, and a file with its `name` must lie in the `files` folder.
  const { name, mime, dimensions = null } = FILES[key];
  const content = readFileSync(new URL(`./files/${name}`, import.meta.url));
  // Made for this file alone: the chat's key encrypts only this key, not the content.
  const fileKey = randomBytes(32);
  const iv = randomBytes(16);
  const stored = accessKey ? encrypt(content, fileKey, iv) : content;
  // Size and checksum are those of the stored bytes, so in an encrypted chat they describe the
  // encrypted content.
  const file = state.files.add({
    name,
    ext: name.split('.').at(-1)!,
    mime,
    space: placeOfChat(chat),
    folder_id: 0,
    owner_id: ownerId,
    size_byte: stored.length,
    uploaded: Math.round(time),
    last_download: null,
    times_downloaded: 0,
    md5: createHash('md5').update(stored).digest('hex'),
    dimensions,
    encrypted: accessKey !== undefined,
    e2e_iv: accessKey ? iv.toString('hex') : null,
  });
  await state.contents.write(file.id, stored);
  if (accessKey) {
    const wrappingIv = randomBytes(16);
    // Padding turns the 32-byte file key into 48 bytes, or 96 hex digits.
    state.fileKeys.put({
      id: `${file.id}/${placeOfChat(chat)}`,
      file_id: file.id,
      target: chat.kind,
      target_id: chat.id,
      key: encrypt(fileKey, accessKey, wrappingIv).toString('hex'),
      iv: wrappingIv.toString('hex'),
    });
  }
  return file.id;
}

function encrypt(content: Uint8Array, key: Uint8Array, iv: Uint8Array): Buffer {
  const cipher = createCipheriv('aes-256-cbc', key, iv);
  return Buffer.concat([cipher.update(content), cipher.final()]);
}
