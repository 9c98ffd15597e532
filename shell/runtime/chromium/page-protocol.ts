import type { ShellProcessInfo } from '@base/shell-bridge';
import type { MessageKind } from '../desktop-runtime';

/** The function through which the page reaches the host. The page script takes it away before any other runs. */
export const BINDING = '__toShell';

/** The message that tells the page script whether its window has the focus. */
export const FOCUS = 'window-focus';

/** What the host tells the page script, under the name SETUP. */
export interface PageSetup {
  kind: 'main' | 'capture';
  ownPage: string;
  /** New in every run: the name of the page's receiver, and the path under which blocking answers wait. */
  secret: string;
  info: ShellProcessInfo;
}

export type ToHost =
  | { kind: MessageKind; id?: string; name: string; args: unknown[] }
  | { kind: 'link'; address: string }
  /** The question that the browser is about to ask is that of a closing window. */
  | { kind: 'closing' };

export interface Answer {
  value?: unknown;
  error?: string;
}

/** Bytes travel as `{ $bytes: base64 }`. */
export type ToPage = { name: string; args: unknown[] } | ({ id: string } & Answer);
