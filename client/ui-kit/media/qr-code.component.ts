import {
  ChangeDetectionStrategy,
  Component,
  effect,
  type ElementRef,
  input,
  resource,
  viewChild,
} from '@angular/core';

import { LoadFailedComponent } from '../panels/load-failed.component';

/** A text as a QR code. It is black on white in both themes, since not every scanner reads the inverse. */
@Component({
  selector: 'app-qr-code',
  imports: [LoadFailedComponent],
  template: `
    <canvas #canvas role="img" [attr.aria-label]="label()" [hidden]="!picture.hasValue()"></canvas>
    @if (picture.error()) {
      <app-load-failed (retry)="picture.reload()" />
    }
  `,
  styles: `
    :host {
      display: inline-grid;
      place-items: center;
    }

    canvas {
      border-radius: var(--radius-s);
      image-rendering: pixelated;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[style.min-width.px]': 'width()', '[style.min-height.px]': 'width()' },
})
export class QrCodeComponent {
  readonly content = input.required<string>();
  /** Already translated. */
  readonly label = input.required<string>();
  /** In pixels. */
  readonly width = input(220);
  /** The white border, in dots of the code. */
  readonly margin = input(4);

  private readonly canvas = viewChild.required<ElementRef<HTMLCanvasElement>>('canvas');
  protected readonly picture = resource({
    params: () =>
      this.content() ? { content: this.content(), width: this.width(), margin: this.margin() } : undefined,
    loader: async ({ params: { content, ...size } }) => {
      // The package's main file needs Node, and its browser file has no types.
      const { toCanvas }: typeof import('qrcode') = (await import('qrcode/lib/browser.js' as string)).default;
      const drawn = document.createElement('canvas');
      await toCanvas(drawn, content, { ...size, scale: 1, errorCorrectionLevel: 'M' });
      return drawn;
    },
  });

  constructor() {
    effect(() => {
      if (!this.picture.hasValue()) return;
      const [drawn, canvas] = [this.picture.value(), this.canvas().nativeElement];
      canvas.width = canvas.height = drawn.width;
      canvas.getContext('2d')?.drawImage(drawn, 0, 0);
    });
  }
}
