import { DestroyRef, Directive, ElementRef, inject, input, type OnDestroy, output } from '@angular/core';

const GIF_PLAYTIME = 3000;
const stillQuality = 0.5;

/** Lets an animated picture play for a moment, then shows its first frame until the pointer rests on it. */
@Directive({
  selector: 'img[appGIFPlayback]',
  host: { '(load)': 'onLoad()', '(pointerenter)': 'play()', '(pointerleave)': 'pause()' },
})
export class GifPlaybackDirective implements OnDestroy {
  /** The file that is shown. */
  readonly appGIFPlayback = input<{ readonly mime: string } | null>();
  /** True when the animation gives way to the still picture. */
  readonly gifStopped = output<boolean>();
  private readonly element = inject<ElementRef<HTMLImageElement>>(ElementRef).nativeElement;
  private readonly lifetime = inject(DestroyRef);

  private animation = '';
  private still = '';
  private timer?: ReturnType<typeof setTimeout>;

  ngOnDestroy(): void {
    clearTimeout(this.timer);
    URL.revokeObjectURL(this.still);
  }

  protected onLoad(): void {
    if (this.still || !this.appGIFPlayback()?.mime.startsWith('image/gif')) return;
    const firstFrame = drawingOf(this.element);
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.stop(firstFrame), GIF_PLAYTIME);
  }

  protected play(): void {
    if (!this.still || this.element.src !== this.still) return;
    this.gifStopped.emit(false);
    this.element.src = this.animation;
  }

  protected pause(): void {
    if (!this.still || this.timer) return;
    this.gifStopped.emit(true);
    this.element.src = this.still;
  }

  private async stop(frame: HTMLCanvasElement): Promise<void> {
    const picture = await encode(frame);
    this.timer = undefined;
    // A picture of another site can't be read; it keeps playing.
    if (!picture || this.lifetime.destroyed) return;
    this.animation = this.element.src;
    this.still = URL.createObjectURL(picture);
    this.pause();
  }
}

/** The encoding knows no transparency, so the surface below is part of the drawing. */
function drawingOf(image: HTMLImageElement): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  canvas.width = image.width;
  canvas.height = image.height;
  const context = canvas.getContext('2d');
  if (!context) return canvas;
  context.fillStyle = surfaceBelow(image);
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas;
}

function surfaceBelow(element: HTMLElement): string {
  for (let parent: HTMLElement | null = element; parent; parent = parent.parentElement) {
    const { backgroundColor } = getComputedStyle(parent);
    if (backgroundColor !== 'rgba(0, 0, 0, 0)') return backgroundColor;
  }
  return 'white';
}

function encode(canvas: HTMLCanvasElement): Promise<Blob | null> {
  return new Promise((resolve) => {
    try {
      canvas.toBlob(resolve, 'image/jpeg', stillQuality);
    } catch {
      resolve(null);
    }
  });
}
