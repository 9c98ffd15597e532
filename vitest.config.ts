import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    // Each file gets a frame of its own, with which its listeners, its focus and the state of its modules end.
    isolate: true,
    // Within a file, a spy that outlives its test would answer for the next one.
    restoreMocks: true,
    setupFiles: 'tools/unit-test-setup.ts',
    // Many tests provoke logged errors; only those of a failing test are of interest.
    silent: 'passed-only',
    // The only limits, for a busy machine: a spec with a shorter one fails there.
    testTimeout: 120_000,
    expect: { poll: { timeout: 60_000 } },
    // A busy machine may take minutes to start Chromium and load the page.
    browser: { connectTimeout: 300_000 },
  },
});
