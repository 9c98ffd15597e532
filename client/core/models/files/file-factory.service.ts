/*
 * Builds `CloudFile` objects from two sources: records of the file storage and the decrypted
 * content of chat messages. Both ways work out the preview flag and the download address here. A
 * message is first checked by `refusalOf` and then read, together with its key and any thumbnail;
 * whatever goes wrong is logged and gives null, so callers need not catch anything.
 */
import type { FileJson } from '@base/protocol/files';
import { AesMode } from '@base/crypto/enums';
import { importAES_KeyFromJWK } from '@base/crypto/aes';
import { ubase64ToAb } from '@base/crypto/encodings';
import { Injectable, inject } from '@angular/core';
import { TolvarinService } from '../../session/tolvarin.service';
import { CloudFile, FileEncryptionMethod } from './cloud-file';
import { itemName } from './cloud-item';
import { fileTypeOf, hasPreviewType } from './file-types';
import { integerOr, text, type Json, type Loose } from '../reading';

const FILE_MESSAGES = ['m.file', 'm.image', 'm.video', 'm.audio'];
const LOG_NAME = 'FileFactoryService.createFileFromMxFile';

/** Builds files with what their record does not say: where to load them, and how they are encrypted. */
@Injectable({ providedIn: 'root' })
export class FileFactoryService {
  private readonly session = inject(TolvarinService);

  create(record: Loose<FileJson>): CloudFile {
    // The type table is keyed by lower-case extensions, so "JPG" must become "jpg" before
    // `deserialize` looks up the type. The spread leaves the caller's record unchanged.
    const file = new CloudFile().deserialize({ ...record, ext: text(record.ext).toLowerCase() });
    file.hasPreview = hasPreviewType(file.ext);
    file.downloadUrl = this.downloadUrl(record.id);
    // An encrypted record with an `mxcUri` was encrypted between devices; without one it uses a
    // key from its `keys`. Unencrypted files keep the default, `None`.
    if (file.encrypted)
      file.encryptionMethod = file.mxcUri ? FileEncryptionMethod.Megolm : FileEncryptionMethod.Old;
    return file;
  }

  /** An attachment from the decrypted content of its message; null when it does not describe one. */
  async createFileFromMxMsg(content: Json): Promise<CloudFile | null> {
    try {
      const refusal = refusalOf(content);
      // The await is needed: without it a rejected promise would leave this method past the catch
      // below.
      if (!refusal) return await this.readAttachment(content);
      console.warn(`[WARN] ${LOG_NAME} ${refusal}`);
    } catch (error) {
      console.error(`[ERROR] ${LOG_NAME} failed to create file from MX messagePayload. ${error}`, error);
    }
    return null;
  }

  /**
   * Expects content that `refusalOf` has accepted; a part that is still missing throws, and the
   * caller turns that into null.
   */
  private async readAttachment(content: Json): Promise<CloudFile> {
    const { file: sent, info } = content;
    const file = new CloudFile();
    // Either name will do, since differing ones have been refused by now.
    file.name = itemName(content.filename || content.body);
    // "a.PNG" gives "png". Without a dot, `lastIndexOf` returns -1 and the slice starts at 0, so
    // the whole name becomes the extension.
    file.ext = file.name.slice(file.name.lastIndexOf('.') + 1).toLowerCase();
    file.fileType = fileTypeOf(file.ext) ?? 'file';
    file.hasPreview = hasPreviewType(file.ext);
    file.mime = text(info?.mimetype);
    file.sizeByte = integerOr(info?.size, 0);
    file.width = integerOr(info?.w, 0);
    file.height = integerOr(info?.h, 0);

    file.encrypted = true;
    file.encryptionMethod = FileEncryptionMethod.Megolm;
    file.mxcUri = sent.url;
    file.downloadUrl = this.downloadUrl(sent.url);
    file.sha256 = sent.hashes.sha256;
    file.iv = ubase64ToAb(sent.iv);
    file.decryptedKey = await importAES_KeyFromJWK(sent.key, 256, true, AesMode.CTR);

    if (info?.thumbnail_file) {
      file.hasPreview = true;
      // The thumbnail is read as a message of its own: it keeps the type and name of the outer
      // one, so it passes the same checks, but brings its own file and measures.
      const thumbnail = { ...content, file: info.thumbnail_file, info: info.thumbnail_info };
      // A thumbnail that cannot be read gives null and leaves the attachment itself usable.
      file.previewFile = (await this.createFileFromMxMsg(thumbnail)) ?? undefined;
    }
    return file;
  }

  /** The id of an attachment is chosen by its sender, so it must not add anything to the address. */
  private downloadUrl(id: string | number): string {
    // Encoding turns "&user=1" into "%26user%3D1", which stays part of the id instead of becoming
    // a second parameter.
    return `${this.session.baseUrl}/file/download?id=${encodeURIComponent(id)}`;
  }
}

/**
 * Returns the reason for the log, or null when the content may be read. The order counts, as the
 * first reason found is the one reported.
 */
function refusalOf({ file, url, msgtype, filename, body }: Json): string | null {
  if (!file && !url)
    return 'content doesn\'t have a "file" value or file is unecnrypted and doesn\'t have "url" value.';
  if (!FILE_MESSAGES.includes(msgtype)) return `msgtype of "${msgtype}" is not valid file messaage type.`;
  if (file.v !== 'v2') return `file version "${file.v}" is not supported. We only support "v2"`;
  // One name is enough, but "a.PNG" beside "b.png" is refused, as it would be unclear which to
  // show.
  if ((!filename && !body) || (filename && body && filename !== body))
    return 'invalid message file, no "body" or no "filename" provided or both defined but not equal.';
  return null;
}
