/*
 * Builds the content of device-encrypted messages, for plain text and for stored files. A file's
 * content carries the key, iv and hash needed to open it, and the same again for its preview.
 */
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import type { CloudFile } from '@core/models/files/cloud-file';
import type { Json } from '@core/models/reading';

/**
 * Other types fall back to `m.file`: 'image' gives `m.image`, 'pdf' gives `m.file`.
 */
const fileTypes: Readonly<Record<string, string>> = { image: 'm.image', video: 'm.video', audio: 'm.audio' };

export const textContent = (text: string): Json => ({ msgtype: 'm.text', body: text });

/** A stored file as a device-encrypted message carries it: with the key that opens it. */
export async function fileContent(file: CloudFile): Promise<Json> {
  // A preview whose key is unknown makes the whole call reject, even if the file's own key is
  // there.
  const { name, fileType, width, height, mime, sizeByte, previewFile } = file;
  return {
    msgtype: fileTypes[fileType] ?? 'm.file',
    body: name,
    file: { ...(await attachment(file)), 'com.tolvarin.fileId': file.id },
    info: {
      w: width,
      h: height,
      mimetype: mime,
      size: sizeByte,
      thumbnail_file: previewFile ? await attachment(previewFile) : null,
      thumbnail_info: previewFile
        ? { mimetype: previewFile.mime, size: previewFile.sizeByte, h: height, w: width }
        : null,
    },
  };
}

/**
 * The `v2` set here is what `MessageFactoryService` checks before it reads a file from a received
 * message.
 */
async function attachment({ decryptedKey, iv, mxcUri, sha256 }: CloudFile): Promise<Json> {
  if (!decryptedKey || !iv) throw new Error('The key of this file is not known.');
  return {
    iv: SubtleCryptoWrapper.ab2Ubase64(iv),
    key: await SubtleCryptoWrapper.exportKeyAsJWK(decryptedKey),
    url: mxcUri,
    hashes: { sha256 },
    v: 'v2',
  };
}
