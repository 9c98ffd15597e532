import type {} from '@vitest/browser-playwright';
import { vi } from 'vitest';
import { cdp } from 'vitest/browser';

/** One second, the default, is short on a busy machine; what never comes fails the spec as well after a minute. */
const { waitFor } = vi;
vi.waitFor = (work, options = 60_000) => waitFor(work, options);

// What outlives the frame of the file before: its storage, and the pointer, under which a list would highlight its rows.
localStorage.clear();
sessionStorage.clear();
for (const { name } of await indexedDB.databases()) indexedDB.deleteDatabase(name!);
await cdp().send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: -10, y: -10 });
