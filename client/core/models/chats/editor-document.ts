/** What the user writes, as the editor keeps it: texts with their formats. Drafts are stored in this form. */
export interface EditorDocument {
  ops: { insert: unknown; attributes?: Record<string, unknown> }[];
}

/** Drafts: contents of the editor, by the type and the id of their chat. */
export type MessageStore = Record<'channel' | 'conversation', Record<string, string>>;

export enum TextFormat {
  Bold = 'bold',
  Italic = 'italic',
  Strike = 'strike',
}

/** Null for content of another form, such as that of an editor nobody has written in. */
export function readDocument(content: string): EditorDocument | null {
  try {
    const document = JSON.parse(content) as EditorDocument;
    return Array.isArray(document?.ops) ? document : null;
  } catch {
    return null;
  }
}

export const hasWords = ({ ops }: EditorDocument): boolean =>
  ops.some(({ insert }) => typeof insert === 'string' && insert.trim() !== '');

/** Several contents as one, each beginning on a line of its own. */
export function joinContents(contents: readonly string[]): string {
  const documents = contents.map(readDocument).filter((document) => document !== null);
  return documents.length ? JSON.stringify({ ops: documents.flatMap(({ ops }) => ops) }) : '';
}
