import { defineConfig } from '@playwright/test';
import { findChromium } from './tools/chromium.ts';

export default defineConfig({
  testDir: 'e2e',
  testMatch: '**/*.e2e.ts',
  // For a busy machine: an idle one needs some ten seconds for a test, and a minute for one with four browsers.
  timeout: 480_000,
  expect: { timeout: 60_000 },
  workers: Number(process.env['E2E_WORKERS'] ?? 3),
  reporter: 'list',
  use: {
    // What is not there by then was looked for in the wrong place.
    actionTimeout: 120_000,
    viewport: { width: 1280, height: 800 },
    locale: 'en-GB',
    // Without pictures, which cost as much work as the pages themselves.
    trace: { mode: 'retain-on-failure', screenshots: false },
    launchOptions: { executablePath: findChromium() },
  },
});
