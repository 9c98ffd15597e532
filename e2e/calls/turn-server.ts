/*
 * Lends a test a TURN server of its own and removes every trace of it afterwards, even when the
 * test throws. A free port is found first, then the program is started and polled until the port
 * accepts connections, and only then does the callback get the address and credentials.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect } from '@playwright/test';
import type { TurnServerJson } from '../../client/base/protocol/calls';
import { RELAY_PROGRAM, requirePrograms } from '../../tools/debian-packages';

/**
 * Port 0 lets the system choose. The probe must be fully closed before the number is handed on, or
 * the relay could not bind to it.
 */
async function freePort(): Promise<number> {
  const probe = createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  const { port } = probe.address() as AddressInfo;
  await once(probe.close(), 'close');
  return port;
}

/**
 * Never rejects: a refused connection gives false, so polling can simply try again.
 */
const isListening = (port: number) =>
  new Promise<boolean>((resolve) => {
    const socket = connect(port, '127.0.0.1');
    socket.on('connect', () => resolve(!!socket.destroy())).on('error', () => resolve(false));
  });

/** Runs coturn on the loopback interface for as long as `use` takes. */
export async function withTurnServer(use: (server: TurnServerJson) => Promise<void>): Promise<void> {
  // Comes before the folder is made, so there is nothing to clean up if this throws.
  requirePrograms(RELAY_PROGRAM);
  const folder = mkdtempSync(join(tmpdir(), 'turn-'));
  const [port, username, password] = [await freePort(), 'test', randomUUID()];
  const options = [
    ...['-n', '--no-cli', '--no-tls', '--no-dtls', '--allow-loopback-peers', '--relay-threads=1'],
    ...['--listening-ip=127.0.0.1', '--relay-ip=127.0.0.1', `--listening-port=${port}`],
    ...['--lt-cred-mech', '--realm=test', `--user=${username}:${password}`],
    ...['--log-file=stdout', `--pidfile=${folder}/pid`, `--db=${folder}/users`],
  ];
  const child = spawn('turnserver', options, { stdio: 'ignore' });
  try {
    // `spawn` returns before the program listens. The wait is inside the `try`, so a relay that
    // never starts is cleaned up too.
    await expect.poll(() => isListening(port)).toBe(true);
    await use({ stun_turn_url: 'turn:127.0.0.1', port, username, password });
  } finally {
    child.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true });
  }
}
