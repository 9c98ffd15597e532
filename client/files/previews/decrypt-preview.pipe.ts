/*
 * Passes a file's preview text to the preview service and hands back its observable, whose image
 * address holds only while the template stays subscribed.
 */
import { inject, Pipe, type PipeTransform } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { map, type Observable } from 'rxjs';
import { FilePreviewsService } from './file-previews.service';

/** `file.base64preview | decryptPreview: chat : file | async`: an image address, or with `asStyle` a background image. */
@Pipe({ name: 'decryptPreview' })
export class DecryptPreviewPipe implements PipeTransform {
  private readonly previews = inject(FilePreviewsService);

  /**
   * Being pure, this reruns only when an argument's identity changes, not when `file` is altered
   * in place.
   */
  transform(
    value: string,
    chat: Chat | null | undefined,
    file: CloudFile,
    asStyle = false,
  ): Observable<string | null> {
    // Null passes through even with `asStyle`, so a failed decryption never becomes `url(null)`.
    return this.previews
      .preview(file, chat, value)
      .pipe(map((url) => (url && asStyle ? `url(${url})` : url)));
  }
}
