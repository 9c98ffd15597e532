import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, input, linkedSignal, signal } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { FileTypeEnum } from '@core/models/files/file-types';
import { injectIsInSight } from '@kit/directives/in-sight';
import { IconComponent } from '@kit/icon/icon.component';
import { GifPlaybackDirective } from '@kit/media/gif-playback.directive';
import type { Dimensions } from '../download/download.service';
import { DecryptPreviewPipe } from '../previews/decrypt-preview.pipe';
import { SourceUrlLoaderFileDirective } from '../previews/source-url-loader-file.directive';
import { calculateDimensions, hasPoster, learnSize, sizeOf } from './file-box';

/** A picture or a video's still, in a box that does not wait for the content: blurred at first, sharp once loaded. */
@Component({
  selector: 'app-message-picture',
  imports: [AsyncPipe, DecryptPreviewPipe, GifPlaybackDirective, IconComponent, SourceUrlLoaderFileDirective],
  template: `
    @let shown = file();
    @if (hasPreview() && !fullImageLoaded()) {
      @if (shown.base64preview | decryptPreview: chat() : shown | async; as filePreview) {
        <img class="preview" alt="" [src]="filePreview" />
      }
    }
    @if (isWanted()) {
      <img
        alt=""
        [class.loaded]="fullImageLoaded()"
        [appSourceUrlLoaderFile]="shown"
        [chat]="chat()"
        [appGIFPlayback]="shown"
        (gifStopped)="gifStopped.set($event)"
        (load)="onLoad($event)"
        (error)="hasFailed.set(true)"
        (loadFailed)="hasFailed.set(true)"
      />
    }
    @if (gifStopped()) {
      <span class="gif">GIF</span>
    } @else if (hasFailed() && !fullImageLoaded()) {
      <app-icon icon="photo" />
    }
  `,
  styles: `
    :host {
      position: relative;
      display: block;
      max-width: 100%;
      overflow: hidden;
      border-radius: var(--radius-m);
      background: var(--bubble-inset);
    }

    :host > * {
      position: absolute;
      inset: 0;
      margin: auto;
    }

    img {
      width: 100%;
      height: 100%;
      object-fit: cover;
      visibility: hidden;
    }

    .preview,
    .loaded {
      visibility: visible;
    }

    /* So strongly compressed a picture keeps its shapes, but turns grey into purple. */
    .preview {
      filter: blur(3px) grayscale(1);
    }

    .gif {
      display: grid;
      place-items: center;
      width: 48px;
      height: 48px;
      border-radius: var(--radius-full);
      background: var(--sheet);
      font: var(--type-label);
      pointer-events: none;
    }

    app-icon {
      color: var(--icon-faint);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[style.width.px]': 'box().width', '[style.aspect-ratio]': 'box().width / box().height' },
})
export class MessagePictureComponent {
  readonly file = input.required<CloudFile>();
  readonly chat = input<Chat | null>(null);
  readonly eager = input(false);
  private readonly isInSight = injectIsInSight();

  protected readonly gifStopped = signal(false);
  protected readonly hasFailed = signal(false);
  protected readonly hasPreview = computed(() => hasPoster(this.file()));
  private readonly isImage = computed(() => this.file().fileType === FileTypeEnum.Image);
  private readonly address = computed(() => this.file().downloadUrl);
  protected readonly fullImageLoaded = linkedSignal({ source: this.address, computation: () => false });
  /** Scrolling past a picture stops its transfer; coming back to one that failed tries again. */
  protected readonly isWanted = computed(
    () => this.isImage() && (this.isInSight() || this.eager() || this.fullImageLoaded()),
  );
  /** The stored file that replaces a picked one may come without a size. */
  private readonly size = linkedSignal<CloudFile, Dimensions | undefined>({
    source: this.file,
    computation: (file, previous) => sizeOf(file) ?? previous?.value,
  });
  protected readonly box = computed(() =>
    calculateDimensions(this.isImage() || this.hasPreview() ? this.size() : undefined),
  );

  protected onLoad({ target }: Event): void {
    if (this.fullImageLoaded()) return;
    this.fullImageLoaded.set(true);
    if (sizeOf(this.file())) return;
    const { naturalWidth: width, naturalHeight: height } = target as HTMLImageElement;
    if (!width || !height) return;
    learnSize(this.file(), { width, height });
    this.size.set({ width, height });
  }
}
