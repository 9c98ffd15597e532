import { whenIdle } from '@base/when-idle';

const SIZE = 32;

/** Draws a number onto the page's icon. */
export class FaviconBadge {
  private readonly link = document.querySelector<HTMLLinkElement>('link[rel~="icon"]');
  private readonly plain = this.link?.href ?? '';
  private picture?: Promise<HTMLImageElement | null>;
  private text = '';
  private shown = '';

  constructor(private readonly colour: string) {}

  /** An empty text takes the badge away. */
  async show(text: string): Promise<void> {
    this.text = text;
    if (!this.link) return;
    const picture = text ? await (this.picture ??= load(this.plain)) : null;
    // Encoding a picture stops the page for milliseconds, and counts change by the dozen: the last one is drawn.
    whenIdle(() => {
      if (text !== this.text || text === this.shown) return;
      this.shown = text;
      this.link!.href = text ? this.draw(text, picture) : this.plain;
    });
  }

  private draw(text: string, picture: HTMLImageElement | null): string {
    const canvas = document.createElement('canvas');
    canvas.width = canvas.height = SIZE;
    const context = canvas.getContext('2d')!;
    if (picture) context.drawImage(picture, 0, 0, SIZE, SIZE);
    const width = text.length > 1 ? 24 : 18;
    context.fillStyle = this.colour;
    context.beginPath();
    context.roundRect(SIZE - width, SIZE - 18, width, 18, 9);
    context.fill();
    context.fillStyle = '#fff';
    context.font = 'bold 15px sans-serif';
    context.textAlign = 'center';
    context.textBaseline = 'middle';
    context.fillText(text, SIZE - width / 2, SIZE - 8);
    return canvas.toDataURL('image/png');
  }
}

async function load(address: string): Promise<HTMLImageElement | null> {
  const image = new Image();
  image.src = address;
  return image.decode().then(
    () => image,
    () => null,
  );
}
