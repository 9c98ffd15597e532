/*
 * Fills a fixed 40-pixel square for a quoted message's file. The template asks showPreview first,
 * and only then sends base64preview through decryptPreview and async, with the chat and the file
 * as arguments. As long as that yields nothing, the icon takes the same space, so the quote does
 * not shift when the image arrives.
 */
import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { DecryptPreviewPipe } from '@files/entries/previews';
import { IconComponent } from '@kit/icon/icon.component';
import { fileIcon } from './message-content';

/** The file of a quoted message: its small preview where it has one, else the icon of its type. */
@Component({
  selector: 'app-quote-thumbnail',
  imports: [AsyncPipe, DecryptPreviewPipe, IconComponent],
  template: `
    @if (showPreview() && (file().base64preview | decryptPreview: chat() : file() | async); as previewSrc) {
      <img alt="" [src]="previewSrc" />
    } @else {
      <app-icon [icon]="showIcon()" />
    }
  `,
  styles: `
    :host {
      flex: none;
      display: grid;
      place-items: center;
      width: 40px;
      height: 40px;
    }

    img {
      width: 40px;
      height: 40px;
      border-radius: var(--radius-s);
      object-fit: cover;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class QuoteThumbnailComponent {
  readonly file = input.required<CloudFile>();
  readonly chat = input<Chat | null | undefined>();

  protected readonly showIcon = computed(() => fileIcon(this.file()));
  protected readonly showPreview = computed(() => {
    const { fileType, base64preview, previewFile } = this.file();
    // Either source is enough: a video with only a previewFile gives true, an image with neither
    // gives false, and other types keep their icon even with a preview.
    return ['image', 'video'].includes(fileType) && !!(base64preview || previewFile);
  });
}
