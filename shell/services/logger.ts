/*
 * Gathers lines from the page, the runtime and uncaught errors in one log file, and hands the logs
 * to the page on request. Every line goes through the synchronous write, which adds the time stamp
 * and swallows file errors. An answer joins the shell's log and the sync log into one text and
 * adds the crash dumps as a zip in base64.
 */
import { appendFileSync, writeFileSync } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { promisify } from 'node:util';
import { IPCCalls } from '@base/ipc-calls';
import type { ShellLogs } from '@base/shell-bridge';
import { anything } from '../bridge/checks';
import type { Host } from '../host';
import type { ShellPaths } from '../paths';

const STARS = '*'.repeat(71);
/**
 * The middle line is as wide as the stars: 1 + 26 + 16 + 27 + 1 = 71.
 */
const SYNC_BANNER = ['', STARS, `*${' '.repeat(26)}Sync Module Logs${' '.repeat(27)}*`, STARS, ''].join(
  '\n      ',
);

/** The shell's one log file. Writing never fails its caller. */
export class Logger {
  private readonly paths: ShellPaths;

  constructor({ runtime, system, messages, paths }: Host) {
    // Must come before the first write, which takes the file's path from here.
    this.paths = paths;
    messages.notice(IPCCalls.RMWriteToLog, [anything], (message) =>
      this.write(`[DEBUG]: ${String(message)}`),
    );
    messages.request(IPCCalls.RMGetLogs, [], () => this.getLogs());
    runtime.on('log', (line) => this.write(line));
    system.onUncaughtError((error) => this.writeUncaught(error));

    this.write('[main]: ########## ~~ ############## ~~ ##########');
    this.write('[main]: ########## ~~ Process-Start. ~~ ##########');
    this.write('[main]: ########## ~~ ############## ~~ ##########');
    this.write(`[main]: temp directory (${paths.temp}) ist ok`);
    this.write(`[main]: userpics directory (${paths.userPics}) ist ok`);
    this.write(`[main]: app directory (${paths.appData}) ist ok`);
  }

  write(message: string): void {
    const stamp = timeStamp(new Date());
    try {
      appendFileSync(this.paths.log, `${stamp}: ${message}\r\n`);
    } catch {
      try {
        // The flag 'wx' refuses an existing file, so a failed append cannot empty the log.
        writeFileSync(this.paths.log, `[${stamp}]: [main] log file created\r\n`, { flag: 'wx' });
      } catch {
        // The file is there and stays as it is, or nothing can be written.
      }
    }
  }

  writeUncaught(error: unknown): void {
    this.write(`[renderer process]: ${String(error)}`);
  }

  private async getLogs(): Promise<ShellLogs> {
    // A part that cannot be read does not fail the request: the dumps become an empty string, a
    // log file becomes its error message.
    const crashpad = await this.getCrashpadDumps().catch((error: unknown) => {
      this.write(`[ERROR] Logger.getCrashpadDumps failed to retrieve crashpad logs${String(error)}`);
      return '';
    });
    const read = (file: string, name: string) =>
      readFile(file, 'utf8').catch(
        (error: unknown) => `[ERROR] Cannot read the content of the ${name}. ${String(error)}`,
      );
    const texts = [await read(this.paths.log, 'log file'), await read(this.paths.syncLog, 'sync log file')];
    return { logfile: texts.join(SYNC_BANNER), crashpad };
  }

  private async getCrashpadDumps(): Promise<string> {
    const files: Record<string, Uint8Array> = {};
    for (const name of await readdir(this.paths.crashpad, { recursive: true })) {
      const file = join(this.paths.crashpad, name);
      // The recursive listing names folders too, and reading one as a file would fail. Names
      // inside a zip are separated by slashes on every platform.
      if ((await stat(file)).isFile()) files[name.replaceAll(sep, '/')] = await readFile(file);
    }
    const { zip } = await import('fflate');
    const archive = await promisify<typeof files, { level: 9 }, Uint8Array>(zip)(files, { level: 9 });
    return Buffer.from(archive).toString('base64');
  }
}

export function timeStamp(date: Date): string {
  const pad = (value: number, length = 2) => String(value).padStart(length, '0');
  const day = `${pad(date.getDate())}.${pad(date.getMonth() + 1)}.${date.getFullYear()}`;
  // Passing pad itself to map would hand it the index as the length.
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => pad(part));
  // Milliseconds take three digits, so 7 becomes 007.
  return `${day} ${time.join(':')}:${pad(date.getMilliseconds(), 3)}`;
}
