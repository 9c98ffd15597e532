/*
 * Obtains a screen stream, from the shell's source list or the browser's picker, and records it
 * into WebM files kept by target. startRecording passes the stream to record, whose recorder
 * collects slices; when it stops, they are joined to a file, stored and announced on videoReady$.
 * currentCapture admits one recording at a time, and late events of an older recorder are told
 * apart by comparing with it. getDisplayMedia can also be used alone and leaves that state
 * untouched.
 */
import { inject, Injectable, signal } from '@angular/core';
import { askToStay } from '@base/leave-page';
import type { CaptureSource, CaptureSources } from '@base/shell-bridge';
import { type ComponentLog, LOG } from '@core/logging/log';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { type RecordingTarget, type ScreenRecorder, targetKey } from '@files/entries/screen-recorder';
import { closeStream } from '@widgets/media/device-stream';
import { firstValueFrom, Subject } from 'rxjs';

const VIDEO_TYPE = 'video/webm';
/**
 * Matches the head of a data URL, with media type, parameters and base64 mark all optional:
 * "data:image/png;base64," passes, an https address does not.
 */
const DATA_URL = /^data:([\w.+-]+\/[\w.+-]+(;[\w-]+=[^;,]+)*)?(;base64)?,/i;

export interface ScreenCapture {
  readonly chat: RecordingTarget | null;
  readonly stream: MediaStream;
  readonly mediaRecorder: MediaRecorder;
}

/**
 * Drops sources whose thumbnail isn't a data URL, so that showing the chooser's images requests
 * nothing from the network.
 */
const withThumbnail = (sources: CaptureSource[]) =>
  sources.filter(({ thumbnail }) => DATA_URL.test(thumbnail));

/** Captures a screen or window: live for a conference, or as a recording for a chat. */
@Injectable({ providedIn: 'root' })
export class ScreenCapturerService implements ScreenRecorder {
  private readonly shell = inject(ShellBridgeService).shellBridge;

  readonly currentCapture = signal<ScreenCapture | null>(null);
  /** Whose recordings have ended, as by the browser's own bar, and are not offered by a dialog yet. */
  readonly waitingFor = signal<readonly RecordingTarget[]>([]);
  /**
   * Keeps its last value when a recording ends; the next one sets it back to 0.
   */
  readonly durationInSec = signal(0);
  readonly isShownInDialog = signal(false);
  /**
   * Files by target key, oldest first, as one target may be recorded several times.
   */
  readonly recordings = new Map<string, File[]>();
  readonly videoReady$ = new Subject<{ key: string; file: File }>();
  readonly askUserToChooseScreen$ = new Subject<CaptureSources>();
  /** The id of the chosen source, or null. */
  readonly screenChosen$ = new Subject<string | null>();

  constructor() {
    // Both a running recording and the kept files live in this page's memory only, so leaving
    // would lose them. A running capture without a chat does not count.
    addEventListener('beforeunload', (event) => {
      if (this.currentCapture()?.chat || [...this.recordings.values()].flat().length) askToStay(event);
    });
  }

  /** Null when the user closed the client's own chooser. Fails when the platform or its picker refuses. */
  async getDisplayMedia(): Promise<MediaStream | null> {
    if (!this.shell?.getMediaSources) {
      // The picker would begin with the tabs of a browser, which the desktop program has none of.
      const video = this.shell ? { displaySurface: 'monitor' } : true;
      return navigator.mediaDevices.getDisplayMedia({ video, audio: false });
    }
    const { screens, windows } = await this.shell.getMediaSources();
    // Subscribes before the request goes out: screenChosen$ holds no value for late subscribers,
    // so an answer given during the next call would be lost.
    const chosen = firstValueFrom(this.screenChosen$);
    this.askUserToChooseScreen$.next({ screens: withThumbnail(screens), windows: withThumbnail(windows) });
    const chromeMediaSourceId = await chosen;
    if (!chromeMediaSourceId) return null;
    const size = { minWidth: 1920, maxWidth: 1920, minHeight: 1080, maxHeight: 1080 };
    // These constraints are Chromium's own and not part of the standard type, hence the cast
    // below.
    const mandatory = { chromeMediaSource: 'desktop', chromeMediaSourceId, cursor: 'always', ...size };
    return navigator.mediaDevices.getUserMedia({
      audio: false,
      video: { mandatory } as MediaTrackConstraints,
    });
  }

  /**
   * True once the recorder runs. A refusal, a closed chooser and a recorder that can't start all
   * give false, and a stream already obtained is closed.
   */
  async startRecording(chat: RecordingTarget | null): Promise<boolean> {
    if (this.currentCapture()) return false;
    const stream = await this.getDisplayMedia().catch(() => null);
    // A browser's picker does not block the page, so another recording may have begun meanwhile.
    const isStarted = !!stream && !this.currentCapture() && this.record(chat, stream);
    if (!isStarted) closeStream(stream);
    return isStarted;
  }

  stopRecording(): void {
    const capture = this.currentCapture();
    if (!capture) return;
    // The stop event comes later, after the last slice, so the capture is already released by the
    // time its file is kept.
    capture.mediaRecorder.stop();
    this.release(capture);
  }

  cancelRecording(): void {
    const recorder = this.currentCapture()?.mediaRecorder;
    // Without this handler the slices never reach keep, so no file is stored, queued or announced.
    if (recorder) recorder.onstop = null;
    this.stopRecording();
  }

  setShownInDialog(isShown: boolean): void {
    this.isShownInDialog.set(isShown);
  }

  /**
   * Removes every entry of this target, which has one per finished recording. The files stay in
   * recordings.
   */
  setFound(key: string): void {
    this.waitingFor.update((targets) => targets.filter((target) => targetKey(target) !== key));
  }

  @LOG('ScreenCapturerService')
  async getLog(): Promise<ComponentLog> {
    const recordings = [...this.recordings].map(([key, files]) => [key, files.length]);
    return { currentCapture: !!this.currentCapture(), recordings: Object.fromEntries(recordings) };
  }

  private record(chat: RecordingTarget | null, stream: MediaStream): boolean {
    try {
      // The constructor throws where the browser can't record this type, which ends in false for
      // the caller.
      const mediaRecorder = new MediaRecorder(stream, { mimeType: VIDEO_TYPE });
      const capture = { chat, stream, mediaRecorder };
      const slices: Blob[] = [];
      const start = performance.now();
      mediaRecorder.ondataavailable = ({ data }) => {
        slices.push(data);
        // A screen on which nothing moves yields fewer slices than seconds.
        const seconds = Math.round((performance.now() - start) / 1000);
        // The last slice may arrive after the capture was released, when a new recording may
        // already count its own time.
        if (this.currentCapture() === capture) this.durationInSec.set(seconds);
      };
      mediaRecorder.onstop = () => {
        // This also runs when the browser ends the stream without stopRecording, so it has to
        // release the capture itself.
        this.keep(chat, slices);
        this.release(capture);
      };
      // Asks for a slice every 1000 ms, which also moves the duration on: one that arrives after
      // 3,400 ms sets it to 3.
      mediaRecorder.start(1000);
      this.durationInSec.set(0);
      this.currentCapture.set(capture);
      return true;
    } catch (error) {
      console.error('[ERROR] ScreenCapturerService the screen cannot be recorded', error);
      return false;
    }
  }

  private keep(chat: RecordingTarget | null, slices: Blob[]): void {
    const name = `Tolvarin Screen capture - ${new Date().toString()}.webm`;
    const file = new File(slices, name, { type: VIDEO_TYPE });
    const key = targetKey(chat);
    // An empty file is not stored, though listeners of videoReady$ still receive it.
    if (file.size) this.recordings.set(key, [...(this.recordings.get(key) ?? []), file]);
    if (chat) this.waitingFor.update((targets) => [...targets, chat]);
    this.videoReady$.next({ key, file });
  }

  private release(capture: ScreenCapture): void {
    closeStream(capture.stream);
    // After stopRecording this runs a second time from the stop event, and must not clear a
    // recording begun in between.
    if (this.currentCapture() === capture) this.currentCapture.set(null);
  }
}
