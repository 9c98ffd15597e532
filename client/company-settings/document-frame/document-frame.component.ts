import {
  ChangeDetectionStrategy,
  Component,
  CSP_NONCE,
  effect,
  ElementRef,
  inject,
  input,
  output,
  untracked,
} from '@angular/core';
import { FramedStyles, putStylesAside } from './framed-styles';

/** A document that has been loaded into the frame. */
export interface FramedDocument {
  document: Document;
  styles: FramedStyles;
}

const WATCH_MS = 20;
/** In a layer, so that every rule of the document goes before it. */
const BASE_STYLE = '@layer { body { font: 14px/1.45 sans-serif; overflow-wrap: break-word; outline: none } }';

/** Shows HTML from elsewhere, such as a mail or a contract. Nothing in it runs, and it leads nowhere. */
@Component({
  selector: 'app-document-frame',
  template: '',
  styles: `
    :host {
      display: grid;
      overflow: hidden;
      border: 1px solid var(--line-control);
      border-radius: var(--radius-m);
      /* Mails and contracts are written for white paper, whatever the theme. */
      color-scheme: light;
      background: Canvas;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DocumentFrameComponent {
  /** A new object loads the document anew, also with the same text. */
  readonly source = input.required<{ html: string }>();
  /** Already translated. */
  readonly label = input.required<string>();
  readonly loaded = output<FramedDocument>();
  private readonly nonce = inject(CSP_NONCE);
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    // A frame of its own for each document: loading another into the same one would add to the window's history.
    effect((onCleanup) => {
      const frame = this.host.ownerDocument.createElement('iframe');
      const address = URL.createObjectURL(
        new Blob([putStylesAside(this.source().html, this.nonce)], { type: 'text/html;charset=utf-8' }),
      );
      frame.sandbox.value = 'allow-same-origin allow-modals';
      frame.title = untracked(this.label);
      frame.style.cssText = 'width: 100%; height: 100%; border: 0';
      frame.src = address;
      // The frame's "load" event waits for every picture, and a mail may name a host that never answers.
      const watch = setInterval(() => {
        const view = frame.contentWindow;
        if (view?.location.href !== address || view.document.readyState === 'loading') return;
        clearInterval(watch);
        this.prepare(view);
      }, WATCH_MS);
      this.host.append(frame);
      onCleanup(() => {
        clearInterval(watch);
        frame.remove();
        URL.revokeObjectURL(address);
      });
    });
  }

  private prepare(view: Window): void {
    const { document } = view;
    // On the window: an element's name can hide any method of its document.
    view.addEventListener('click', (event) => {
      if ((event.target as Element).closest('a, area')) event.preventDefault();
    });
    // Keys do not leave a frame, but Escape closes the dialog around it.
    view.addEventListener('keydown', ({ key, keyCode }) => {
      if (key === 'Escape')
        this.host.dispatchEvent(
          new KeyboardEvent('keydown', { key, keyCode, bubbles: true, cancelable: true }),
        );
    });
    const baseStyle = new document.defaultView!.CSSStyleSheet();
    baseStyle.replaceSync(BASE_STYLE);
    document.adoptedStyleSheets = [baseStyle];
    const styles = new FramedStyles();
    styles.apply(document);
    this.loaded.emit({ document, styles });
  }
}
