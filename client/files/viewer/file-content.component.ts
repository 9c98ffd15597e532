import { ChangeDetectionStrategy, Component, computed, input, linkedSignal } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { typeRefs } from '@core/models/files/file-types';
import { PlayerDirective } from '@kit/media/player.directive';
import { TypeRefIconComponent } from '@kit/media/type-ref-icon.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { LoaderComponent } from '@kit/spinner/loader.component';
import { TranslatePipe } from '@ngx-translate/core';
import { SourceUrlLoaderFileDirective } from '../previews/source-url-loader-file.directive';
import { identityOf } from './file-view-entries';
import { PdfViewerComponent } from './pdf-viewer.component';

type Status = 'loading' | 'shown' | 'failed' | 'unreadable';

interface Zoom {
  source: string;
  x: number;
  y: number;
}

/** The body of the viewer. Nothing of one file remains when the next is given. */
@Component({
  selector: 'app-file-content',
  imports: [
    LoaderComponent,
    LoadFailedComponent,
    PdfViewerComponent,
    PlayerDirective,
    SourceUrlLoaderFileDirective,
    TranslatePipe,
    TypeRefIconComponent,
  ],
  templateUrl: './file-content.component.html',
  styleUrl: './file-content.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class FileContentComponent {
  readonly file = input.required<CloudFile>();
  readonly chat = input<Chat | null>();

  protected readonly typeRefs = typeRefs;
  /** Another record of the same file changes nothing. */
  protected readonly shownFile = computed(() => this.file(), {
    equal: (a, b) => identityOf(a) === identityOf(b),
  });
  protected readonly isMedia = computed(() =>
    ['image', 'video', 'audio'].includes(this.shownFile().fileType),
  );
  protected readonly status = this.forEachFile<Status>('loading');
  protected readonly progress = this.forEachFile(0);
  /** The browser may know the format of a video's sound, but not that of its picture. */
  protected readonly hasOnlySound = this.forEachFile(false);
  protected readonly zoom = this.forEachFile<Zoom | null>(null);

  /** Players have a native event of the same name as the loader's output. */
  protected onProgress(fraction: number | Event): void {
    if (typeof fraction === 'number') this.progress.set(fraction);
  }

  /** Shows the picture at its natural size, at the place that the pointer marks on the fitted one. */
  protected zoomTo(image: HTMLImageElement, { clientX, clientY }: MouseEvent): void {
    const box = image.getBoundingClientRect();
    const offset = (excess: number, fraction: number) =>
      -Math.round(excess * (excess < 0 ? 0.5 : Math.min(1, Math.max(0, fraction))));
    this.zoom.set({
      source: image.src,
      x: offset(image.naturalWidth - innerWidth, (clientX - box.left) / box.width),
      y: offset(image.naturalHeight - innerHeight, (clientY - box.top) / box.height),
    });
  }

  private forEachFile<T>(initial: T) {
    return linkedSignal<CloudFile, T>({ source: this.shownFile, computation: () => initial });
  }
}
