import type { FramedDocument } from '../document-frame/document-frame.component';
import { TAG } from '../document-frame/framed-styles';

const WHOLE_DOCUMENT = /<(!doctype|html|head|body)[\s>]/i;

/** What the frame is to load for a template. */
export const documentOf = (template: string): string =>
  WHOLE_DOCUMENT.test(template) ? template : `<!doctype html><body>${template}`;

/** A mail that is being edited in a frame. Mail programs are fussy, so its markup changes as little as can be. */
export class EditedMail {
  private readonly unedited: string;

  constructor(
    private readonly template: string,
    private readonly frame: FramedDocument,
  ) {
    frame.document.body.contentEditable = 'true';
    this.unedited = this.serialize();
  }

  /** The template itself with the new words in it, unless more than words has changed. */
  get content(): string {
    const edited = this.serialize();
    return withChangedTexts(this.template, this.unedited, edited) ?? edited;
  }

  private serialize(): string {
    const { document, styles } = this.frame;
    const page = document.documentElement.cloneNode(true) as HTMLElement;
    const body = page.querySelector(':scope > body')!;
    body.removeAttribute('contenteditable');
    if (!WHOLE_DOCUMENT.test(this.template)) return styles.markupIn(body);
    const holder = document.createElement('div');
    holder.append(page);
    return (/^\s*<!doctype[^>]*>\s*/i.exec(this.template)?.[0] ?? '') + styles.markupIn(holder);
  }
}

/** `before` and `after` are the browser's spellings of the template: with other quotes, entities and implied tags. */
function withChangedTexts(template: string, before: string, after: string): string | null {
  const [written, old, edited] = [template, before, after].map((markup) => markup.split(TAG));
  const placesOfWords = (parts: string[]) =>
    [...parts.keys()].filter((at) => at % 2 === 0 && parts[at].trim());
  const [inWritten, inOld] = [written, old].map(placesOfWords);
  if (old.length !== edited.length || inWritten.length !== inOld.length) return null;
  for (const at of old.keys()) {
    if (old[at] === edited[at]) continue;
    const place = inWritten[inOld.indexOf(at)];
    if (place === undefined || textOf(written[place]) !== textOf(old[at])) return null;
    written[place] = edited[at];
  }
  return written.join('');
}

const textOf = (markup: string) =>
  new DOMParser().parseFromString(markup, 'text/html').body.textContent.trim();
