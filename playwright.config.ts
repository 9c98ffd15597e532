import { defineConfig } from '@playwright/test';
import { findChromium } from './tools/chromium.ts';

export default defineConfig({
  testDir: 'e2e',
  testMatch: '**/*.flow.ts',
  // For a busy machine: an idle one needs some ten seconds for a flow.
  timeout: 300_000,
  expect: { timeout: 30_000 },
  workers: process.env['CI'] ? 3 : 4,
  reporter: 'list',
  use: {
    viewport: { width: 1280, height: 800 },
    locale: 'en-GB',
    trace: 'retain-on-failure',
    launchOptions: { executablePath: findChromium() },
  },
});
