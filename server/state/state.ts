import type { Store } from '../kernel/store';
import { keyTables } from './keys';
import { peopleTables } from './people';

/** Every table of the server. A domain declares its own in a file beside this one and joins here. */
export const createState = (store: Store) => ({
  ...peopleTables(store),
  ...keyTables(store),
});

export type State = ReturnType<typeof createState>;
