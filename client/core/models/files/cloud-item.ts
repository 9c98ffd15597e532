import type { FileJson, FolderJson } from '@base/protocol/files';
import { displayText } from '@base/text/display-text';
import { integerOr, text, type Loose } from '../reading';

export enum FosTypeName {
  Folder = 'Folder',
  File = 'File',
}

/** Whose storage a file or folder belongs to. */
export enum FolderType {
  Channel = 'channel',
  Personal = 'personal',
  Conversation = 'conversation',
}

const MAX_NAME_LENGTH = 1024;

/** Other people choose these names, and a program must not be able to pass for a picture. */
export const itemName = (given: string): string => displayText(given.normalize(), MAX_NAME_LENGTH);

/** An entry of the file storage. */
export abstract class CloudItem {
  abstract readonly typeName: FosTypeName;
  id = 0;
  name = '';
  permission = { read: false, write: false, delete: false };
  /** kilobytes */
  size = 0;

  /** The size to show. */
  get kilobytes(): number {
    return this.size;
  }

  deserialize(json: Loose<FileJson | FolderJson>): this {
    this.id = integerOr(json.id, 0);
    this.name = itemName(text(json.name));
    const granted = text(json.permission);
    this.permission = {
      read: granted.includes('r'),
      write: granted.includes('w'),
      delete: granted.includes('d'),
    };
    this.size = integerOr(json.size, 0);
    return this;
  }
}
