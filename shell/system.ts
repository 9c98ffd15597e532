import { execFile, spawn } from 'node:child_process';
import { lookup } from 'node:dns/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

/** What the shell needs of the operating system, whichever runtime it has. */
export interface System {
  readonly platform: NodeJS.Platform;
  /** The command line, without the program. */
  readonly args: string[];
  readonly executable: string;
  /** Null when there is no such entry. Fails when the keychain cannot be read. */
  readSecret(service: string, account: string): Promise<string | null>;
  writeSecret(service: string, account: string, secret: string): Promise<void>;
  /** Yields what the command printed. */
  runPowerShell(command: string): Promise<string>;
  /** Fails when the program does. */
  run(program: string, args: string[]): Promise<void>;
  startDetached(program: string, args: string[]): void;
  resolveHost(name: string): Promise<string>;
  onUncaughtError(listener: (error: unknown) => void): void;
}

const POWERSHELL_PATIENCE_MS = 15_000;

async function keychainEntry(service: string, account: string) {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // Left to itself, it silently falls back to kernel memory, which a reboot empties.
  return new AsyncEntry(service, account, { linux: { store: 'secret-service' } });
}

export const realSystem = (args: string[]): System => ({
  platform: process.platform,
  args,
  executable: process.execPath,
  readSecret: async (service, account) => (await keychainEntry(service, account)).getPassword(),
  writeSecret: async (service, account, secret) =>
    (await keychainEntry(service, account)).setPassword(secret),

  async runPowerShell(command) {
    const windows = process.env['SystemRoot'] ?? 'C:\\Windows';
    const script = `$ErrorActionPreference = 'Stop'; [Console]::OutputEncoding = [Text.UTF8Encoding]::new(); ${command}`;
    const { stdout } = await promisify(execFile)(
      join(windows, 'System32/WindowsPowerShell/v1.0/powershell.exe'),
      ['-NoProfile', '-NonInteractive', '-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')],
      { timeout: POWERSHELL_PATIENCE_MS, windowsHide: true },
    );
    return stdout;
  },

  async run(program, words) {
    await promisify(execFile)(program, words);
  },

  startDetached(program, words) {
    spawn(program, words, { detached: true, stdio: 'ignore' })
      .on('error', () => undefined)
      .unref();
  },

  async resolveHost(name) {
    const found = await lookup(name, { all: true });
    // Only one address is kept, and many proxies listen on no other kind.
    return (found.find(({ family }) => family === 4) ?? found[0]).address;
  },

  onUncaughtError(listener) {
    process.on('uncaughtException', listener).on('unhandledRejection', listener);
  },
});
