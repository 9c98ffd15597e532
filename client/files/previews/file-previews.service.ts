import { Injectable, inject } from '@angular/core';
import { decryptTextAES_CBC } from '@base/crypto/aes';
import { base64ToAb } from '@base/crypto/encodings';
import { DataEncoding } from '@base/crypto/enums';
import type { Chat } from '@core/models/chats/chat';
import { type CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import { EncryptionService } from '@crypto/encryption.service';
import { Observable } from 'rxjs';
import { DownloadService } from '../download/download.service';
import { ObjectUrlStore } from '../download/object-url-store';

/** One transparent pixel. */
const FALLBACK_IMAGE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAAC0lEQVR4nGNgAAIAAAUAAXpeqz8AAAAASUVORK5CYII=';

const DATA_URI_HEAD = /^data:(?:[a-z]+\/[a-z\d+.-]+(?:;[\w.+-]+=[^;,]+)*)?(?:;base64)?,/i;

/** The small previews of stored files, decrypted where they need it. */
@Injectable({ providedIn: 'root' })
export class FilePreviewsService {
  private readonly encryption = inject(EncryptionService);
  private readonly downloads = inject(DownloadService);
  private readonly addresses = inject(ObjectUrlStore);

  /**
   * Emits once: an image address, the fallback image for a file without a preview, or null when the preview cannot be
   * decrypted. The address is valid while the subscription lasts.
   */
  preview(file: CloudFile, chat?: Chat | null, value = file.base64preview): Observable<string | null> {
    return new Observable((subscriber) => {
      const aborter = new AbortController();
      this.load(file, chat, value, aborter.signal).then(
        (url) => subscriber.next(url),
        (error: unknown) => {
          if (aborter.signal.aborted) return;
          const method = `file.encryptionMethod "${file.encryptionMethod}"`;
          console.warn(`[WARN] DecryptPreviewPipe.transform Couldn't decrypt file Preview. ${method}`, error);
          subscriber.next(null);
        },
      );
      return () => aborter.abort();
    });
  }

  private async load(
    file: CloudFile,
    chat: Chat | null | undefined,
    value: string,
    signal: AbortSignal,
  ): Promise<string | null> {
    if (value.startsWith('data')) return this.imgURLFromDataURL(value, signal);
    if (file.encryptionMethod === FileEncryptionMethod.Old) {
      if (!(await this.encryption.decryptFileKey(file, chat))) return null;
      if (!value) return FALLBACK_IMAGE;
      const text = await decryptTextAES_CBC(file.decryptedKey!, value, file.iv!, DataEncoding.HEX);
      return this.imgURLFromDataURL(text, signal);
    }
    if (file.encryptionMethod === FileEncryptionMethod.Megolm && file.previewFile)
      return (await this.downloads.safeUrlForFileInChat(file.previewFile, chat, null, signal))?.url ?? null;
    return FALLBACK_IMAGE;
  }

  /** The sender chose the text: only its bytes are used, never its media type or any other kind of address. */
  private async imgURLFromDataURL(text: string, signal: AbortSignal): Promise<string> {
    const head = DATA_URI_HEAD.exec(text)?.[0];
    if (!head) return FALLBACK_IMAGE;
    const decode = async () => new Blob([base64ToAb(text.slice(head.length))]);
    return this.addresses.lease(text, decode, signal).then(
      ({ url }) => url,
      () => FALLBACK_IMAGE,
    );
  }
}
