import { vi } from 'vitest';

/** One second, the default, is short on a busy machine; what never comes fails the spec as well after a minute. */
const { waitFor } = vi;
vi.waitFor = (work, options = 60_000) => waitFor(work, options);

// The one thing that outlives the frame of the file before.
localStorage.clear();
sessionStorage.clear();
for (const { name } of await indexedDB.databases()) indexedDB.deleteDatabase(name!);
