import type { Signal } from '@angular/core';
import type { Observable } from 'rxjs';

/** The chat or broadcast list that a recording is for. Ids of different types overlap. */
export interface RecordingTarget {
  readonly type: string;
  readonly id: number;
  /** Leads to the target and opens its upload dialog. */
  readonly openUploadDialog: () => void;
}

export const targetKey = (target: RecordingTarget | null): string =>
  target ? `${target.type}${target.id}` : '';

/** What the upload dialog needs to record the screen. The calls feature provides it. */
export abstract class ScreenRecorder {
  abstract readonly currentCapture: Signal<{ chat: RecordingTarget | null; stream: MediaStream } | null>;
  /** The finished recordings by `targetKey`, until they are sent or dropped. */
  abstract readonly recordings: Map<string, File[]>;
  abstract readonly videoReady$: Observable<{ key: string; file: File }>;
  /** False when one runs already, or when the user chose no screen. */
  abstract startRecording(chat: RecordingTarget | null): Promise<boolean>;
  abstract stopRecording(): void;
  /** Ends the recording without a file. */
  abstract cancelRecording(): void;
  /** Says whether a dialog shows the running recording; otherwise a floating window does. */
  abstract setShownInDialog(isShown: boolean): void;
  /** The dialog of this target offers what was recorded. */
  abstract setFound(key: string): void;
}
