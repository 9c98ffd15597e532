import { computed, Directive, effect, inject, input, output, signal, untracked } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { type Dimensions, DownloadService } from '../download/download.service';

const isSameContent = (a?: CloudFile | null, b?: CloudFile | null): boolean =>
  a?.downloadUrl === b?.downloadUrl &&
  a?.encrypted === b?.encrypted &&
  a?.nativeFileObject === b?.nativeFileObject;

/** Makes a file's whole content the source of an image, video or audio element. A new file clears the old source. */
@Directive({
  selector: '[appSourceUrlLoaderFile]',
  host: { '[attr.src]': 'source()', '[class.full-preview-loaded]': 'fullPreviewLoaded()' },
})
export class SourceUrlLoaderFileDirective {
  /** A stored file, or a picked one that is not uploaded yet. */
  readonly appSourceUrlLoaderFile = input<CloudFile | null>();
  /** The chat whose key opens the file. */
  readonly chat = input<Chat | null>();
  /** The fraction of an encrypted transfer. */
  readonly progress = output<number>();
  readonly doneLoading = output<void>();
  /** The transfer failed, or the file's key is missing. */
  readonly loadFailed = output<void>();
  /** The size of an image whose record has none. */
  readonly updateDimensions = output<Dimensions>();
  private readonly downloads = inject(DownloadService);

  protected readonly source = signal<string | null>(null);
  protected readonly fullPreviewLoaded = computed(() => this.source() !== null);
  private readonly file = computed(() => this.appSourceUrlLoaderFile(), { equal: isSameContent });
  /** When the chat's key arrives late, the file is loaded again. */
  private readonly hasChatKey = computed(() => !!this.chat()?.accessKey);

  constructor() {
    effect((onCleanup) => {
      const file = this.file();
      this.hasChatKey();
      const aborter = new AbortController();
      onCleanup(() => aborter.abort());
      untracked(() => {
        this.source.set(null);
        if (file?.downloadUrl) void this.load(file, aborter.signal);
        else if (file?.nativeFileObject) this.showPicked(file.nativeFileObject, aborter.signal);
      });
    });
  }

  private async load(file: CloudFile, signal: AbortSignal): Promise<void> {
    const report = ({ value }: { value: number }) => signal.aborted || this.progress.emit(value);
    const loaded = await this.downloads
      .safeUrlForFileInChat(file, this.chat(), report, signal)
      .catch((error: unknown) => {
        if (!signal.aborted)
          console.warn(`[WARN] SourceUrlLoaderFileDirective cannot load file ${file.id}`, error);
      });
    if (signal.aborted) return;
    if (!loaded) return this.loadFailed.emit();
    this.source.set(loaded.url);
    if (loaded.dimensions) this.updateDimensions.emit(loaded.dimensions);
    this.doneLoading.emit();
  }

  private showPicked(picked: File, signal: AbortSignal): void {
    const url = URL.createObjectURL(picked);
    signal.addEventListener('abort', () => URL.revokeObjectURL(url));
    this.source.set(url);
    this.doneLoading.emit();
  }
}
