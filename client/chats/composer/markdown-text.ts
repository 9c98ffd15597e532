import { type EditorDocument, readDocument, TextFormat } from '@core/models/chats/editor-document';

/** Formats by their markers, the outermost first. */
const markers = [
  [TextFormat.Strike, '~~'],
  [TextFormat.Italic, '*'],
  [TextFormat.Bold, '**'],
] as const;
const formats = markers.map(([format]) => format);

/** Stands in for the star where two stretches touch that begin or end with one. */
const OTHER_ITALIC = '_';

/** Part of a word, or the white space between two words. */
interface Piece {
  text: string;
  isSpace: boolean;
  wanted: TextFormat[];
}

interface OpenFormat {
  format: TextFormat;
  marker: string;
  /** How many stars stood together where it was opened: readers match stars by that. */
  stars: number;
}

const isPunctuation = (character: string): boolean => /[\p{P}\p{S}]/u.test(character);
const isWordCharacter = (character: string): boolean =>
  !!character && !/\s/.test(character) && !isPunctuation(character);
const firstOf = (text: string): string => String.fromCodePoint(text.codePointAt(0) ?? 32);
const lastOf = (text: string): string => Array.from(text.slice(-2)).at(-1) ?? '';

/** The text of an editor's content, as it is sent. */
export function textOf(content: string): string {
  const document = readDocument(content);
  return document ? transformToMarkdown(document).trim() : '';
}

/**
 * Writes formatted text as markdown. A marker only counts where it touches a word from the right side, so formats begin
 * and end at words, never at blanks. Inside a word not every change can be written: then the format that was there goes
 * on to the word's end, or the new one is left out.
 */
export function transformToMarkdown({ ops }: EditorDocument): string {
  const pieces = piecesOf(ops);
  let open: OpenFormat[] = [];
  let result = '';
  let space = '';
  pieces.forEach((piece, index) => {
    if (piece.isSpace) return void (space += piece.text);
    const isInsideWord = !space && !!result;
    const next = isInsideWord
      ? changeInsideWord(open, pieces, index, result)
      : changeBetweenWords(open, pieces, index);
    const kept = open.findIndex((format, position) => format !== next[position]);
    const from = kept < 0 ? open.length : kept;
    const [closed, opened] = [open.slice(from), next.slice(from)];
    countStars(space ? [] : [...closed].reverse(), opened);
    result += closing(closed) + space + opening(opened) + piece.text;
    open = next;
    space = '';
  });
  return result + closing(open) + space;
}

const opening = (styles: OpenFormat[]): string => styles.map(({ marker }) => marker).join('');
const closing = (styles: OpenFormat[]): string => opening([...styles].reverse());

const starsOf = (styles: OpenFormat[]): number => opening(styles).split('*').length - 1;

function countStars(before: OpenFormat[], opened: OpenFormat[]): void {
  const styles = [...before, ...opened];
  const isStar = (position: number) => styles[position]?.marker[0] === '*';
  opened.forEach((style, index) => {
    let from = before.length + index;
    let to = from + 1;
    while (isStar(from - 1)) from--;
    while (isStar(to)) to++;
    style.stars = starsOf(styles.slice(from, to));
  });
}

function piecesOf(ops: EditorDocument['ops']): Piece[] {
  const pieces: Piece[] = [];
  const add = (text: string, wanted: TextFormat[]) => {
    const isSpace = !text.trim();
    const last = pieces.at(-1);
    if (last && last.isSpace === isSpace && (isSpace || last.wanted.join() === wanted.join()))
      last.text += text;
    else pieces.push({ text, isSpace, wanted });
  };
  for (const { insert, attributes = {} } of ops) {
    if (typeof insert !== 'string') continue;
    const wanted = formats.filter((format) => attributes[format]);
    for (const text of insert.match(/\s+|\S+/g) ?? []) add(text, wanted);
  }
  const whole = pieces.splice(0);
  whole.forEach((piece, index) => {
    for (const { text, wanted } of withoutOuterMarks(piece, whole[index - 1], whole[index + 1]))
      add(text, wanted);
  });
  return pieces;
}

/**
 * Between a letter and a punctuation mark no format can begin or end. Where scripts write no blanks between words, the
 * marks around formatted words are therefore left out of the format.
 */
function withoutOuterMarks(piece: Piece, before?: Piece, after?: Piece): Pick<Piece, 'text' | 'wanted'>[] {
  const { text, wanted } = piece;
  const shared = (other?: Piece) => wanted.filter((format) => other?.wanted.includes(format));
  const [, start, words, end] = /^([\p{P}\p{S}]*)(.*?)([\p{P}\p{S}]*)$/su.exec(text)!;
  const isInside = [
    before && isWordCharacter(lastOf(before.text)),
    after && isWordCharacter(firstOf(after.text)),
  ];
  if (!words) return [piece];
  return [
    { text: start, wanted: isInside[0] ? shared(before) : wanted },
    { text: words, wanted },
    { text: end, wanted: isInside[1] ? shared(after) : wanted },
  ].filter((part) => part.text);
}

/**
 * What lasts longest is opened first, so that it can stay open while others end. Before a punctuation mark, though, a
 * star after a tilde could be read as an end: there the tildes come last.
 */
function newFormats(added: TextFormat[], pieces: Piece[], index: number): OpenFormat[] {
  const startsWithWord = isWordCharacter(firstOf(pieces[index].text));
  const endOf = (format: TextFormat) => {
    if (!startsWithWord && format === TextFormat.Strike) return 0;
    const end = pieces.findIndex(
      ({ isSpace, wanted }, at) => at > index && !isSpace && !wanted.includes(format),
    );
    return end < 0 ? pieces.length : end;
  };
  return markers
    .filter(([format]) => added.includes(format))
    .sort(([a], [b]) => endOf(b) - endOf(a))
    .map(([format, marker]) => ({ format, marker, stars: 0 }));
}

/** Between words, everything that ends can be closed, and what goes on around it opened anew. */
function changeBetweenWords(open: OpenFormat[], pieces: Piece[], index: number): OpenFormat[] {
  const { wanted } = pieces[index];
  const firstEnding = open.findIndex(({ format }) => !wanted.includes(format));
  const kept = firstEnding < 0 ? open : open.slice(0, firstEnding);
  const added = wanted.filter((format) => !kept.some((other) => other.format === format));
  return [...kept, ...newFormats(added, pieces, index)];
}

interface Change {
  kept: OpenFormat[];
  closed: OpenFormat[];
  opened: OpenFormat[];
}

/** Inside a word, the nearest change that its neighbours allow; in doubt none. */
function changeInsideWord(open: OpenFormat[], pieces: Piece[], index: number, written: string): OpenFormat[] {
  const { wanted, text } = pieces[index];
  const before = lastOf(written);
  const after = firstOf(text);
  return candidates(open, wanted)
    .map((formats) => {
      const firstEnding = open.findIndex(({ format }) => !formats.includes(format));
      const kept = firstEnding < 0 ? open : open.slice(0, firstEnding);
      const added = formats.filter((format) => !kept.some((other) => other.format === format));
      const opened = newFormats(added, pieces, index);
      const closed = open.slice(kept.length);
      if (
        closed.length &&
        opened.length === 1 &&
        opened[0].marker === '*' &&
        canUseOther(closed, pieces, index)
      )
        opened[0].marker = OTHER_ITALIC;
      return { kept, closed, opened };
    })
    .filter((change) => canChange(change, before, after) && !isLoneStar(change, pieces, index, written))
    .map(({ kept, opened }) => (opened.length ? [...kept, ...opened] : kept))[0];
}

/** All combinations, the wanted one first. Leaving out a new format is better than going on with an old one. */
function candidates(open: OpenFormat[], wanted: TextFormat[]): TextFormat[][] {
  const cost = (chosen: TextFormat[]) =>
    formats.reduce((sum, format) => {
      if (chosen.includes(format) === wanted.includes(format)) return sum;
      return sum + (open.some((other) => other.format === format) ? 1.5 : 1);
    }, 0);
  return Array.from({ length: 2 ** formats.length }, (_, bits) =>
    formats.filter((_format, position) => bits & (1 << position)),
  ).sort((a, b) => cost(a) - cost(b));
}

function canChange({ kept, closed, opened }: Change, before: string, after: string): boolean {
  const changed = [...closed, ...opened];
  if (!changed.length) return true;
  // Between digits, marks are read as text.
  if (before === '\\' || (/\d/.test(before) && /\d/.test(after))) return false;
  if (opened[0]?.marker === OTHER_ITALIC) return isWordCharacter(before);
  if (new Set(changed.map(({ marker }) => marker[0])).size > 1) return false;
  if (changed[0].marker === OTHER_ITALIC) return !isWordCharacter(after);
  if (closed.length && opened.length && changed.length > 2) return false;
  if (closed.length && !isWordCharacter(before)) return false;
  if (opened.length && !isWordCharacter(after)) return false;
  if (!isWordCharacter(before) || !isWordCharacter(after) || changed[0].marker[0] !== '*') return true;

  // Between two letters, stars can both open and close: they close what makes no multiple of three with them.
  const stars = starsOf(changed);
  const closes = (format: OpenFormat) =>
    format.marker[0] === '*' &&
    ((format.stars + stars) % 3 !== 0 || (format.stars % 3 === 0 && stars % 3 === 0));
  return closed.length ? closes(closed.at(-1)!) : !kept.some(closes);
}

/** A star is read as text if it is the only one inside its word, as in "Kund*innen". */
function isLoneStar({ closed, opened }: Change, pieces: Piece[], index: number, written: string): boolean {
  if (starsOf([...closed, ...opened]) !== 1) return false;
  if (closed.length) return !/\*[\p{L}\p{M}\p{N}]*$/u.test(written);
  const end = pieces.findIndex(
    ({ isSpace, wanted }, at) => at > index && !isSpace && !wanted.includes(TextFormat.Italic),
  );
  const stretch = pieces.slice(index, end < 0 ? undefined : end).map(({ text }) => text);
  return !/^[\p{L}\p{M}\p{N}]+\s*$/u.test(stretch.join(''));
}

/** The other marker must not follow or meet a letter at its end. */
function canUseOther(closed: OpenFormat[], pieces: Piece[], index: number): boolean {
  if (closed.some(({ marker }) => marker[0] !== '*')) return false;
  const end = pieces.findIndex(
    ({ isSpace, wanted }, at) => at > index && !isSpace && !wanted.includes(TextFormat.Italic),
  );
  return end < 0 || pieces[end - 1].isSpace || !isWordCharacter(firstOf(pieces[end].text));
}
