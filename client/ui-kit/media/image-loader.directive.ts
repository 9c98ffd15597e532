import { Directive, effect, ElementRef, inject, input } from '@angular/core';

const loadingPicture = './assets/images/loading.svg';

/** Shows in an image, or as the ground of a box, that its picture is still on its way. */
@Directive({ selector: '[appImageLoader]' })
export class ImageLoaderDirective {
  /** Address of the picture. */
  readonly imageLoader = input<string | null>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    effect((onCleanup) => {
      const address = this.imageLoader();
      this.element.classList.remove('loaded');
      this.show(loadingPicture);
      if (!address) return;
      const picture = new Image();
      picture.onload = () => {
        this.show(address);
        this.element.classList.add('loaded');
      };
      picture.src = address;
      // A picture that comes after the next one was asked for is not wanted any more.
      onCleanup(() => (picture.onload = null));
    });
  }

  private show(address: string): void {
    if (this.element instanceof HTMLImageElement) this.element.src = address;
    else if (this.element instanceof HTMLDivElement)
      this.element.style.backgroundImage = `url(${JSON.stringify(address)})`;
  }
}
