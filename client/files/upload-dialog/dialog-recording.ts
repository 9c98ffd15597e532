import { computed, effect, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import type { Chat } from '@core/models/chats/chat';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { type AddedFileMessage, PendingUploadsService } from './pending-uploads.service';
import { type RecordingTarget, ScreenRecorder, targetKey } from './screen-recorder';

/** The screen recordings of one upload dialog. Made in an injection context. */
export class DialogRecording {
  private readonly recorder = inject(ScreenRecorder);
  private readonly pending = inject(PendingUploadsService);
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
      if (key !== this.key()) return;
      this.recorder.setFound(key);
      add([file]);
    });
  }

  /** Returns what the dialog held when it was left or minimised. */
  open(chat: Chat | null, otherTarget: RecordingTarget | null): readonly AddedFileMessage[] {
    this.target.set(chat ? this.targetOf(chat) : otherTarget);
    this.recorder.setFound(this.key());
    return this.pending.takeLeft(this.key());
  }

  start(): void {
    void this.recorder.startRecording(this.target());
  }

  /** Unlike a file, a recording cannot be chosen again. */
  hasFinished(): boolean {
    return !!this.finished.length;
  }

  /** Adds the recordings that ended while no dialog was open. */
  offerFinished(entries: readonly AddedFileMessage[]): void {
    const missing = this.finished.filter((one) => !entries.some(({ file }) => file.nativeFileObject === one));
    if (missing.length) this.add(missing);
  }

  /** False when all ends with the dialog. While a recording runs, its own window leads back to it. */
  keep(entries: readonly AddedFileMessage[], wasClosed: boolean): boolean {
    const isRecording = !!this.stream();
    if (wasClosed && !isRecording) return false;
    this.pending.keep(this.key(), entries, !isRecording);
    return true;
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
