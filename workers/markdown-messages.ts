/** What the page and the markdown worker tell each other. */

export enum ParserMessageType {
  ParseMessage = 'parseMessage',
  InitWorker = 'initWorker',
}

export interface InitWorkerRequest {
  type: ParserMessageType.InitWorker;
  data: { baseUrl: string; enableHighlighting: boolean };
}

export interface ParseRequest {
  type: ParserMessageType.ParseMessage;
  data: {
    id: number;
    /** Escaped text for markup, raw text for plain text: the worker passes its characters through. */
    message: string;
    /** Ask for the parsed pieces instead of a rendered text. */
    json?: boolean;
    /** Ask for the text without its marks instead of markup. */
    noStyling?: boolean;
    /** With paragraphs and code blocks, not as a single line. */
    renderBlock?: boolean;
  };
}

export type MarkdownRequest = InitWorkerRequest | ParseRequest;

export interface StyleToken {
  type: string;
  children: { type: string }[] | null;
}

export interface MarkdownReply {
  type: ParserMessageType;
  data?: { id: number; message: string; styleTree?: StyleToken[] };
}
