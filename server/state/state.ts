import type { Store } from '../kernel/store';
import { chatTables } from './chats';
import { deviceKeyTables } from './device-keys';
import { fileTables } from './files';
import { keyTables } from './keys';
import { linkTables } from './links';
import { notificationTables } from './notifications';
import { peopleTables } from './people';
import { pictureTables } from './pictures';

/** Every table of the server. A domain declares its own in a file beside this one and joins here. */
export const createState = (store: Store) => ({
  ...peopleTables(store),
  ...keyTables(store),
  ...deviceKeyTables(store),
  ...chatTables(store),
  ...fileTables(store),
  ...pictureTables(store),
  ...linkTables(store),
  ...notificationTables(store),
});

export type State = ReturnType<typeof createState>;
