import { defineConfig } from 'vitest/config';

// All specs share one page: a spy that outlives its test would answer for the next file.
export default defineConfig({ test: { restoreMocks: true, testTimeout: 30_000 } });
