import type { UserJson } from './people';
import type { ShareLinkStatus } from './states';

// The file storage as it travels. The server's views return these records, and the client's models read them.
// Times are unix seconds.

/** Whose storage something lies in. */
export type StorageType = 'personal' | 'channel' | 'conversation';

interface ItemJson {
  /** Letters for what the reader may do: "r", "w" and "d" for deleting. */
  permission: string;
  /** The user or chat whose storage it is. */
  type_id: number;
}

export interface StoredFileJson {
  id: number;
  name: string;
  ext: string;
  mime: string;
  md5: string;
  size_byte: number;
  uploaded: number;
  last_download: number | null;
  times_downloaded: number;
  dimensions: { width: number; height: number } | null;
  owner_id: number;
  folder_id: number;
  /** The content is ciphertext; its key is kept for each chat that may read it. */
  encrypted: boolean;
  /** Hex. */
  e2e_iv: string | null;
}

export interface FileJson extends ItemJson, StoredFileJson {
  folder_type: StorageType;
  /** Kilobytes. */
  size: number;
  owner: UserJson | null;
  virtual_folder: number;
  deleted: boolean;
  /** The address of a file whose key travels in a device-encrypted message. */
  mxc_uri: string | null;
  /** A small picture as a data address; for an encrypted file its ciphertext in hex. */
  base_64: string | null;
  /** For the chats through which the reader may open it. */
  keys: FileKeyJson[];

  // From other servers.
  ownerId?: number;
  status?: unknown;
}

/** A file's key, wrapped with the key of a chat, which comes with it. */
export interface FileKeyJson {
  file_id: number;
  type: StorageType;
  chat_id: number;
  key: string;
  iv: string;
  chat_key: string;
}

export interface StoredFolderJson {
  id: number;
  name: string;
  /** 0 is the top of the storage. */
  parent_id: number;
  creator: number;
  created: number;
}

export interface FolderJson extends ItemJson, StoredFolderJson {
  type: StorageType;
  size: { kb: number };
  /** One of the reader's devices keeps it in step with a local folder. */
  is_sync_folder: boolean;
  /** This device does, and its local folder is there. */
  sync_folder_exists: boolean;
  syncs: FolderSyncJson[];
}

export interface FolderSyncJson {
  id: number;
  folder_id: number;
  device_id: string;
  path: string;
  path_exists: boolean;
}

/** One step of the way to a folder. */
export type BreadcrumbJson = Pick<FolderJson, 'id' | 'name' | 'parent_id'>;

/** A public link to either a file or a folder. */
export interface ShareLinkJson {
  id: number;
  file_id: number | null;
  folder_id: number | null;
  status: `${ShareLinkStatus}`;
  /** The secret part of the address. */
  key: string;
  url: string;
  created: number;
  created_by: UserJson | null;
  /** By a password. */
  protected: boolean;
  views: number;
  downloads: number;
}

/** What the reader may store, and what they do. */
export interface StorageQuotaJson {
  absolute: StorageAmountJson;
  used: StorageAmountJson & { percent: number };
  personal_used: StorageAmountJson & { percent: number };
  free: StorageAmountJson;
}

/** The same size in kilobytes, and as a value in a unit that suits it. */
export interface StorageAmountJson {
  kb: number;
  unit: string;
  value: number;
}
