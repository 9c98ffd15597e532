import { appendFileSync } from 'node:fs';

const [RESET, BOLD, FAINT] = ['\x1b[0m', '\x1b[1m', '\x1b[2m'];
const [RED, GREEN, BLUE, MAGENTA, CYAN, WHITE] = [31, 32, 34, 35, 36, 37].map((code) => `\x1b[${code}m`);

const COLORS: [classNames: RegExp, color: string][] = [
  [/^(SyncEngine|Queue)$/, GREEN],
  [/^(Upload|Download)File$/, MAGENTA],
  [/^SyncDatabase$/, BLUE],
  [/^FileWatcher$/, WHITE],
  [/^(SyncRoot|ConflictFile|(Move|Rename|Create|Remove)(Cloud|Local)(Dir|File))$/, CYAN],
];

/** Coloured lines on the standard output and in "sync.log". Writing never fails its caller. */
export class SyncLogger {
  static file?: string;
  static logToFile = true;
  static logToConsole = true;

  static out(caller: object, message: string, errorColor = ''): void {
    // The bundler puts an underscore before the name of a class that refers to itself.
    const name = caller.constructor.name.replace(/^_/, '');
    const time = new Date().toTimeString().slice(0, 8);
    // Other people's file names must not steer the terminal.
    const text = message.replace(/(?!\n)\p{Cc}/gu, '?');
    const tag = `${BOLD}${SyncLogger.processColor(name)}<${name}>:${RESET}${FAINT} `;
    const line = `\n[${time}]${tag}${SyncLogger.processColor(name, false)}${errorColor}${text}${RESET}`;
    try {
      if (SyncLogger.logToConsole) process.stdout.write(line);
      if (SyncLogger.logToFile && SyncLogger.file) appendFileSync(SyncLogger.file, line);
    } catch {
      // There is nowhere left to tell it.
    }
  }

  static error(caller: object, message: string): void {
    SyncLogger.out(caller, message, RED + BOLD);
  }

  static processColor(className: string, header = true): string {
    return COLORS.find(([names]) => names.test(className))?.[1] ?? (header ? WHITE : RESET);
  }
}
