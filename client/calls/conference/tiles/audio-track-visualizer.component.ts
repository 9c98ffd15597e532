/*
 * Measures the loudness of an audio track with the Web Audio API and writes it as bar heights
 * straight into the DOM. Each track gets its own audio context, which the effect tears down when
 * the track changes or the component goes.
 */
import { ChangeDetectionStrategy, Component, effect, ElementRef, inject, input } from '@angular/core';
import type { Track } from 'livekit-client';

const BARS = 5;
/**
 * Bar 0 averages bins 100 to 199 and bar 4 bins 500 to 599, out of the 1024 that an fftSize of
 * 2048 yields.
 */
const [FIRST_BIN, BINS_PER_BAR] = [100, 100];
const READING_MS = 32;

/**
 * Maps -100 dB to 0, -36 dB to 0.8 and -10 dB to about 0.95. The analyser reports silence as
 * -Infinity, which the clamp turns into 0 instead of NaN.
 */
const loudness = (decibels: number) => Math.sqrt(1 + Math.min(Math.max(decibels, -100), -10) / 100);

/** In percent, from the analyser's frequency data. */
const barHeights = (decibels: Float32Array): number[] =>
  Array.from({ length: BARS }, (_, bar) => {
    const bins = decibels.subarray(FIRST_BIN + bar * BINS_PER_BAR).subarray(0, BINS_PER_BAR);
    const mean = bins.reduce((sum, bin) => sum + loudness(bin), 0) / BINS_PER_BAR;
    // A mean of 0.8 gives 85 percent. Silence gives 5, which is raised to 20, the resting height
    // in the styles.
    return Math.min(100, Math.max(20, mean * 100 + 5));
  });

/** Five bars that move with a voice. It plays nothing. */
@Component({
  selector: 'app-audio-track-visualizer',
  template: '<i></i><i></i><i></i><i></i><i></i>',
  styles: `
    :host {
      flex: none;
      display: flex;
      align-items: center;
      gap: 2px;
      width: 18px;
      height: 20px;
    }

    i {
      flex: 1;
      height: 20%;
      border-radius: 2px;
      background: var(--text-soft);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { 'aria-hidden': 'true' },
})
export class AudioTrackVisualizerComponent {
  readonly track = input.required<Track>();
  /**
   * A live collection: it may be taken before the template is rendered and fills itself
   * afterwards.
   */
  private readonly bars = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement.getElementsByTagName('i');

  constructor() {
    effect((onCleanup) => {
      const context = new AudioContext();
      const analyser = new AnalyserNode(context, { fftSize: 2048, smoothingTimeConstant: 0 });
      const source = context.createMediaStreamSource(new MediaStream([this.track().mediaStreamTrack]));
      // The chain ends at the analyser. As it is not connected to the context's destination,
      // nothing is heard.
      source.connect(analyser);
      const decibels = new Float32Array(analyser.frequencyBinCount);
      // Thirty times a second, so without change detection.
      const timer = setInterval(() => {
        analyser.getFloatFrequencyData(decibels);
        barHeights(decibels).forEach((height, bar) => (this.bars[bar].style.height = `${height}%`));
      }, READING_MS);
      onCleanup(() => {
        clearInterval(timer);
        source.disconnect();
        // An open context holds on to audio resources, and browsers may limit how many exist, so
        // each one is closed with its track.
        void context.close();
      });
    });
  }
}
