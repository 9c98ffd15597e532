import { ChangeDetectionStrategy, Component, effect, ElementRef, inject, input } from '@angular/core';
import { deviceStream } from './device-stream';

const DOTS = 40;
const READING_MS = 25;

/** The state of each dot for a mean of the analyser's bins (0 to 255). The first is lit even in silence. */
export function colorDots(mean: number): string[] {
  const lastLit = Math.round((mean * 7) / DOTS);
  return Array.from({ length: DOTS }, (_, index) => {
    if (index > lastLit) return 'clear';
    return index <= 0.7 * DOTS ? 'primary' : index <= 0.9 * DOTS ? 'yellow' : 'red';
  });
}

/** How loud one microphone hears. The microphone is on only while this is shown. */
@Component({
  selector: 'app-level-meter',
  template: `
    @for (state of silence; track $index) {
      <span [class]="'dot ' + state"></span>
    }
  `,
  styles: `
    :host {
      display: flex;
      gap: var(--space-1);
    }

    .dot {
      flex: 1;
      height: 16px;
      border-radius: var(--radius-full);
      background: var(--chosen);
    }

    .primary {
      background: var(--action);
    }

    .yellow {
      background: var(--attention);
    }

    .red {
      background: var(--danger);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { 'aria-hidden': 'true' },
})
export class LevelMeterComponent {
  readonly deviceId = input<string | null>();
  private readonly dots = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement.children;

  protected readonly silence = colorDots(0);
  private readonly stream = deviceStream('audio', this.deviceId);

  constructor() {
    effect((onCleanup) => {
      const stream = this.stream();
      if (stream) onCleanup(this.measure(stream));
    });
  }

  /** Returns what ends the measuring. */
  private measure(stream: MediaStream): () => void {
    const context = new AudioContext();
    const analyser = new AnalyserNode(context, { fftSize: 128, smoothingTimeConstant: 0.5 });
    context.createMediaStreamSource(stream).connect(analyser);
    const bins = new Uint8Array(analyser.frequencyBinCount);
    const timer = setInterval(() => {
      analyser.getByteFrequencyData(bins);
      this.paint(bins.reduce((sum, bin) => sum + bin, 0) / bins.length);
    }, READING_MS);
    return () => {
      clearInterval(timer);
      void context.close();
      this.paint(0);
    };
  }

  /** Forty times a second, so without change detection. */
  private paint(mean: number): void {
    colorDots(mean).forEach((state, index) => this.dots.item(index)?.setAttribute('class', `dot ${state}`));
  }
}
