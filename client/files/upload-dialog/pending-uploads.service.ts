import { Injectable } from '@angular/core';
import { askToStay } from '@base/leave-page';
import { type ChatReference, chatKey } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';

export interface AddedFileMessage {
  readonly file: CloudFile;
  /** As the caption editor's content. That of the selected entry is in the editor. */
  caption: string;
  /** Of the one entry whose caption began as a copy of the host's composer: what stood there. */
  readonly composerContent?: string;
}

export const hasOwnCaption = ({ caption, composerContent }: AddedFileMessage): boolean =>
  !!caption && caption !== composerContent;

/** What waits for the next upload dialog of a chat or broadcast list, and of no other. */
@Injectable({ providedIn: 'root' })
export class PendingUploadsService {
  private readonly waiting = new Map<string, File[]>();
  /** What was in dialogs that went away before it was sent or dropped, by `targetKey`. */
  private readonly left = new Map<string, readonly AddedFileMessage[]>();
  /** Those whose dialog opens by itself with its chat. */
  private readonly reopening = new Set<string>();

  constructor() {
    addEventListener('beforeunload', (event) => {
      if ([...this.left.values()].flat().some(hasOwnCaption)) askToStay(event);
    });
  }

  /** The dialog opens when the chat's address carries the query "openFileUpload". */
  offer(chat: ChatReference, files: readonly File[]): void {
    this.waiting.set(chatKey(chat), [...this.take(chat), ...files]);
  }

  take(chat: ChatReference): File[] {
    const files = this.waiting.get(chatKey(chat)) ?? [];
    this.waiting.delete(chatKey(chat));
    return files;
  }

  keep(key: string, entries: readonly AddedFileMessage[], reopens: boolean): void {
    this.left.set(key, entries);
    if (reopens && entries.length) this.reopening.add(key);
  }

  reopens(key: string): boolean {
    return this.reopening.has(key);
  }

  /** The files in dialogs that were left, as they were picked. */
  unsent(): unknown[] {
    return [...this.left.values()].flat().map(({ file }) => file.nativeFileObject ?? file);
  }

  takeLeft(key: string): readonly AddedFileMessage[] {
    const entries = this.left.get(key) ?? [];
    this.left.delete(key);
    this.reopening.delete(key);
    return entries;
  }
}
