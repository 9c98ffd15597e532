import type { Store } from '../kernel/store';

/** A picture that somebody uploaded. Its id cannot be guessed and is in its address. */
export interface PictureRecord {
  id: string;
  type: string;
  base64: string;
}

export const pictureTables = (store: Store) => ({ pictures: store.table<PictureRecord>('pictures') });
