import { Injectable } from '@angular/core';
import { askToStay } from '@base/leave-page';
import { type ChatReference, chatKey } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';

export interface FileCaption {
  /** As the caption editor's content. That of the selected entry is in the editor. */
  caption: string;
  /** The content of the host's composer that it began as. */
  draft?: string;
}

export interface AddedFileMessage extends FileCaption {
  readonly file: CloudFile;
}

export interface LeftDialog {
  readonly entries: readonly AddedFileMessage[];
  /** Of the only file, which was removed: the one that takes its place has it. */
  readonly leftCaption: FileCaption | null;
}

/** What waits for the next upload dialog of a chat or broadcast list, and of no other. */
@Injectable({ providedIn: 'root' })
export class PendingUploadsService {
  private readonly waiting = new Map<string, File[]>();
  /** What was in dialogs that went away before it was sent or dropped, by `targetKey`. */
  private readonly left = new Map<string, LeftDialog>();
  /** Those whose dialog opens by itself with its chat. */
  private readonly reopening = new Set<string>();

  constructor() {
    addEventListener('beforeunload', (event) => {
      const captions = [...this.left.values()].flatMap(({ entries, leftCaption }) => [
        ...entries,
        leftCaption,
      ]);
      if (captions.some((one) => one?.caption && one.caption !== one.draft)) askToStay(event);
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

  keep(key: string, dialog: LeftDialog, reopens: boolean): void {
    this.left.set(key, dialog);
    if (reopens && (dialog.entries.length || dialog.leftCaption)) this.reopening.add(key);
  }

  reopens(key: string): boolean {
    return this.reopening.has(key);
  }

  /** Everything in dialogs that were left: each file as it was picked, and a text that has lost its file. */
  unsent(): unknown[] {
    return [...this.left.values()].flatMap(({ entries, leftCaption }) => [
      ...entries.map(({ file }) => file.nativeFileObject ?? file),
      ...(leftCaption ? [leftCaption] : []),
    ]);
  }

  takeLeft(key: string): LeftDialog {
    const dialog = this.left.get(key) ?? { entries: [], leftCaption: null };
    this.left.delete(key);
    this.reopening.delete(key);
    return dialog;
  }
}
