import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    // All specs share one page: a spy that outlives its test would answer for the next file.
    restoreMocks: true,
    setupFiles: 'tools/unit-test-setup.ts',
    // Many tests provoke logged errors; only those of a failing test are of interest.
    silent: 'passed-only',
    testTimeout: 120_000,
    // A busy machine may take minutes to start Chromium and load the page.
    browser: { connectTimeout: 300_000 },
  },
});
