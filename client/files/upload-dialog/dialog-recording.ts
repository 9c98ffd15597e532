import { computed, effect, inject, Injectable, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { type RecordingTarget, ScreenRecorder, targetKey } from './screen-recorder';

export interface AddedFileMessage {
  readonly file: CloudFile;
  /** As the caption editor's content. That of the selected entry is in the editor. */
  caption: string;
}

/** The entries of dialogs that went away during a recording, by `targetKey`. */
@Injectable({ providedIn: 'root' })
class MinimizedUploads {
  readonly entries = new Map<string, readonly AddedFileMessage[]>();
}

/** The screen recordings of one upload dialog. Made in an injection context. */
export class DialogRecording {
  private readonly recorder = inject(ScreenRecorder);
  private readonly minimized = inject(MinimizedUploads).entries;
  private readonly router = inject(Router);
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;

  /** Fixed when the dialog opens: its host may already show another chat when it closes. */
  private readonly target = signal<RecordingTarget | null>(null);
  private readonly key = computed(() => targetKey(this.target()));
  readonly isOffered = computed(() => !!this.target() && !this.isMobile && !this.isCapturing());
  /** Anywhere in the client. */
  readonly isCapturing = computed(() => !!this.recorder.currentCapture());
  /** The live picture, while the screen is recorded for this dialog's target. */
  readonly stream = computed(() => {
    const capture = this.recorder.currentCapture();
    return capture?.chat && targetKey(capture.chat) === this.key() ? capture.stream : null;
  });

  constructor(private readonly add: (files: File[]) => void) {
    effect((onCleanup) => {
      if (!this.stream()) return;
      this.recorder.setShownInDialog(true);
      onCleanup(() => this.recorder.setShownInDialog(false));
    });
    this.recorder.videoReady$.pipe(takeUntilDestroyed()).subscribe(({ key, file }) => {
      if (key === this.key()) add([file]);
    });
  }

  /** Returns the entries that the dialog held when it was minimised. */
  open(chat: Chat | null, otherTarget: RecordingTarget | null): readonly AddedFileMessage[] {
    this.target.set(chat ? this.targetOf(chat) : otherTarget);
    const entries = this.minimized.get(this.key()) ?? [];
    this.minimized.delete(this.key());
    return entries;
  }

  start(): void {
    void this.recorder.startRecording(this.target());
  }

  /** Adds the recordings that ended while no dialog was open. */
  offerFinished(entries: readonly AddedFileMessage[]): void {
    const missing = this.finished.filter((one) => !entries.some(({ file }) => file.nativeFileObject === one));
    if (missing.length) this.add(missing);
  }

  /** False when no recording runs, so that the entries end with the dialog. */
  keepWhileMinimized(entries: readonly AddedFileMessage[]): boolean {
    if (this.stream()) this.minimized.set(this.key(), entries);
    return !!this.stream();
  }

  drop(file: Blob | null | undefined): void {
    this.recorder.recordings.set(
      this.key(),
      this.finished.filter((one) => one !== file),
    );
  }

  dropFinished(): void {
    if (!this.stream()) this.recorder.recordings.delete(this.key());
  }

  private get finished(): File[] {
    return this.recorder.recordings.get(this.key()) ?? [];
  }

  private targetOf({ type, id }: Chat): RecordingTarget {
    const { router } = this;
    const queryParams = { openFileUpload: true };
    return {
      type,
      id,
      openUploadDialog: () => void router.navigate(['/chats/messages', type, id], { queryParams }),
    };
  }
}
