import { computed, effect, Injectable, inject, signal, untracked } from '@angular/core';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { type Chat, chatKey } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { selectActiveChat } from '@core/store/chats';
import { Store } from '@ngrx/store';
import { DownloadService } from '../download/download.service';

export const WAVEFORM_BARS = 48;
/** Decoding holds all samples in memory, so a larger file gets no waveform. */
const MAX_DECODED_BYTES = 10 * 1024 ** 2;
const LOWEST_SAMPLE_RATE = 8000;

export interface Waveform {
  /** Seconds. */
  duration: number;
  /** From 0 to 1. */
  peaks: number[];
}

/** Plays one audio file at a time. It goes on when the file's row is scrolled away, and stops when the chat is left. */
@Injectable({ providedIn: 'root' })
export class AudioPlaybackService {
  private readonly downloads = inject(DownloadService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly activeChat = inject(Store).selectSignal(selectActiveChat);

  /** The download address of the file in the player. */
  readonly current = signal<string | null>(null);
  readonly isPlaying = signal(false);
  readonly currentTime = signal(0);
  readonly duration = signal(0);

  private readonly audio = new Audio();
  private readonly waveforms = new Map<string, Waveform | null>();
  private aborter = new AbortController();

  constructor() {
    const { audio } = this;
    audio.ontimeupdate = () => this.currentTime.set(audio.currentTime);
    audio.ondurationchange = () => this.duration.set(Number.isFinite(audio.duration) ? audio.duration : 0);
    audio.onplay = audio.onpause = () => this.isPlaying.set(!audio.paused);
    audio.onerror = () => this.fail(audio.error);
    const openChat = computed(() => this.activeChat() && chatKey(this.activeChat()!));
    let lastChat = openChat();
    effect(() => {
      if (openChat() !== lastChat) untracked(() => this.stop());
      lastChat = openChat();
    });
  }

  /** From the given second, else from where it was paused. */
  async play(file: CloudFile, chat: Chat | null, from?: number): Promise<void> {
    const isLoaded = this.current() === file.downloadUrl && !!this.audio.src;
    if (!isLoaded) this.stop();
    this.current.set(file.downloadUrl);
    this.isPlaying.set(true);
    const { signal } = this.aborter;
    try {
      if (!isLoaded) {
        const source = await this.downloads.safeUrlForFileInChat(file, chat, null, signal);
        signal.throwIfAborted();
        if (!source) throw new Error("The file's key is missing.");
        this.audio.src = source.url;
      }
      if (from !== undefined) this.currentTime.set((this.audio.currentTime = from));
      if (this.isPlaying()) await this.audio.play();
    } catch (error) {
      // Pausing interrupts a start, too.
      if (!signal.aborted && (error as Error).name !== 'AbortError') this.fail(error);
    }
  }

  pause(): void {
    this.isPlaying.set(false);
    this.audio.pause();
  }

  /** Null when the file is too large for one, cannot be fetched or is no audio. */
  async waveformOf(file: CloudFile, chat: Chat | null, signal: AbortSignal): Promise<Waveform | null> {
    const known = this.waveforms.get(file.downloadUrl);
    if (known !== undefined || file.sizeByte > MAX_DECODED_BYTES) return known ?? null;
    const source = await this.downloads.safeUrlForFileInChat(file, chat, null, signal).catch(() => null);
    if (!source) return null;
    const waveform = await decodeWaveform(source.blob).catch(() => null);
    source.release();
    this.waveforms.set(file.downloadUrl, waveform);
    return waveform;
  }

  private stop(): void {
    this.aborter.abort();
    this.aborter = new AbortController();
    this.audio.removeAttribute('src');
    this.audio.load();
    this.current.set(null);
    this.isPlaying.set(false);
    this.currentTime.set(0);
    this.duration.set(0);
  }

  private fail(error: unknown): void {
    console.warn('[WARN] AudioPlaybackService could not play the file', error);
    this.stop();
    this.messages
      .showToastWithHtml(DialogMessageKind.error, 'dashboard.chats.chat.file.playFailed')
      .subscribe();
  }
}

async function decodeWaveform(blob: Blob): Promise<Waveform | null> {
  if (blob.size > MAX_DECODED_BYTES) return null;
  const decoded = await new OfflineAudioContext(1, 1, LOWEST_SAMPLE_RATE).decodeAudioData(
    await blob.arrayBuffer(),
  );
  const samples = decoded.getChannelData(0);
  const perBar = Math.ceil(samples.length / WAVEFORM_BARS);
  const stride = Math.ceil(perBar / 2000);
  const peaks = Array.from({ length: WAVEFORM_BARS }, (_, bar) => {
    let peak = 0;
    for (let at = bar * perBar; at < (bar + 1) * perBar; at += stride)
      peak = Math.max(peak, Math.abs(samples[at] ?? 0));
    return peak;
  });
  const loudest = Math.max(...peaks) || 1;
  return { duration: decoded.duration, peaks: peaks.map((peak) => peak / loudest) };
}
