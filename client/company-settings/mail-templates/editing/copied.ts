import type { FramedDocument } from '../../document-frame/document-frame.component';
import { putStylesAside } from '../../document-frame/framed-styles';
import { blockOf, rename, STRUCTURE, unwrap } from './paragraphs';

/** Marks what was copied from a mail, as it keeps its styles. Other pages cannot guess the name. */
const OWN_TYPE = `application/x-mail-part-${crypto.randomUUID()}`;

const DROPPED = 'head,script,style,template,title,meta,link,svg,object,iframe,select,textarea,button,input';
const KEPT =
  'a,b,blockquote,br,code,div,em,h1,h2,h3,h4,h5,h6,hr,i,img,li,ol,p,pre,strong,table,tbody,td,tfoot,th,thead,tr,u,ul';
const ATTRIBUTES = ['href', 'src', 'alt', 'width', 'height', 'colspan', 'rowspan', 'dir'];
const ADDRESS = /^(https?:|mailto:|tel:|data:image\/|\[\[)/i;

export function copyTo(data: DataTransfer, range: Range, { document, styles }: FramedDocument): void {
  const holder = document.createElement('div');
  holder.append(range.cloneContents());
  // Items and cells need what they are part of.
  let around = blockOf(range.commonAncestorContainer);
  for (; around.matches(STRUCTURE); around = around.parentElement!) {
    const part = around.cloneNode() as Element;
    part.append(...holder.childNodes);
    holder.append(part);
  }
  const markup = styles.markupIn(holder);
  data.setData('text/plain', document.defaultView!.getSelection()!.toString());
  data.setData('text/html', markup);
  data.setData(OWN_TYPE, markup);
}

export function pastedFrom(data: DataTransfer, { document, styles }: FramedDocument): DocumentFragment {
  const content = document.createDocumentFragment();
  const own = data.getData(OWN_TYPE);
  const foreign = data.getData('text/html');
  if (own) content.append(...parsePart(own).childNodes);
  else if (foreign) content.append(...parseForeign(foreign).childNodes);
  else
    for (const line of data.getData('text/plain').split(/\r?\n/))
      content.append(...(content.hasChildNodes() ? [document.createElement('br')] : []), line);
  styles.apply(content);
  return content;
}

/** Style sheets stay out: they would change the whole mail. */
const parsePart = (markup: string): HTMLElement =>
  new DOMParser().parseFromString(
    putStylesAside(markup.replace(/<style[^]*?(?:<\/style>|$)/gi, ''), null),
    'text/html',
  ).body;

/** What comes from elsewhere keeps its structure, links, pictures and emphasis, and takes the look of the mail. */
function parseForeign(markup: string): HTMLElement {
  const body = parsePart(markup.replace(/<!--[^]*?(?:-->|$)/g, ''));
  for (const element of body.querySelectorAll(DROPPED)) element.remove();
  for (let element of body.querySelectorAll<HTMLElement>('*')) {
    const style = element.dataset['asWrittenStyle'] ?? '';
    // Some programs wrap all they copy into a bold element that is not bold.
    const isPlain = /font-weight:\s*(normal|[1-4]00)/i.test(style) && element.matches('b,strong');
    if (element.matches('span,font') && /font-weight:\s*(bold|[6-9]00)/i.test(style))
      element = rename(element, 'b');
    else if (element.matches('span,font') && /font-style:\s*italic/i.test(style))
      element = rename(element, 'i');
    if (isPlain || !element.matches(KEPT)) {
      unwrap(element);
      continue;
    }
    for (const { name, value } of [...element.attributes])
      if (!ATTRIBUTES.includes(name) || (/href|src/.test(name) && !ADDRESS.test(value)))
        element.removeAttribute(name);
    if (element.matches('a:not([href])')) unwrap(element);
    else if (element.matches('img:not([src])')) element.remove();
  }
  return body;
}
