/*
 * Drives Firefox and WebKit with WebDriver commands, outside Playwright. The base class turns
 * actions such as clicking and typing into calls of `send`, which the subclasses carry in their
 * own way: Firefox over a socket, WebKit over HTTP. Elements are looked up by a script in the
 * page, and clicks and key strokes are repeated until the browser accepts them. `start` must have
 * finished before any action, because it launches the programs and opens the session. `close` ends
 * the programs and deletes the temporary home they shared.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { connect, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { end, firstLine, until } from '../../tools/desktop/virtual-desktop';

/** Under this name WebDriver hands out references to elements. */
const ELEMENT = 'element-6066-11e4-a52e-4f735466cecf';
/**
 * Within text that is typed, WebDriver takes this character as a press of the Enter key. It can
 * therefore simply be appended to a string.
 */
export const ENTER = '\uE007';

/** A browser that Playwright does not drive, through the few commands of WebDriver that a short round needs. */
export abstract class Engine {
  /** Its profile. Files are saved here, too. */
  readonly home = mkdtempSync(join(tmpdir(), 'engine-'));
  /**
   * Kept in the order of their start, because close ends them in reverse.
   */
  private readonly children: ChildProcess[] = [];

  abstract start(): Promise<void>;
  /**
   * Resolves with the value of the answer and rejects when the browser reports an error. The
   * repeated attempts in act depend on that rejection.
   */
  protected abstract send(command: string, fields?: Record<string, unknown>): Promise<any>;

  open = (url: string): Promise<void> => this.send('Navigate', { url });

  /** Waits for a visible element with this text or label. */
  see = (selector: string, text?: string): Promise<string> =>
    until(`${selector} "${text ?? ''}"`, () => this.find(selector, text));

  /**
   * Looks once and does not wait, unlike see. Callers that expect a change have to poll.
   */
  shows = async (selector: string, text?: string): Promise<boolean> => !!(await this.find(selector, text));

  click = (selector: string, text?: string): Promise<void> => this.act('ElementClick', selector, text);

  /**
   * The field is found by the selector alone; the text here is what gets typed, not what is
   * searched for.
   */
  type = (selector: string, text: string): Promise<void> =>
    this.act('ElementSendKeys', selector, undefined, { text });

  /** What the window shows, as PNG. */
  async picture(): Promise<Buffer> {
    return Buffer.from(await this.send('TakeScreenshot'), 'base64');
  }

  /** From now on looks into this frame. */
  async enterFrame(selector: string): Promise<void> {
    // `see` returns the bare reference, so it is put back under the key by which WebDriver
    // recognises an element. Later searches run inside the frame until leaveFrames.
    await this.send('SwitchToFrame', { id: { [ELEMENT]: await this.see(selector) } });
  }

  async leaveFrames(): Promise<void> {
    await this.send('SwitchToFrame', { id: null });
  }

  async close(): Promise<void> {
    // One after the other, the newest first, so that WebKit's driver is gone before the display it
    // draws on. The home is deleted afterwards, when nothing writes to it any more.
    for (const child of this.children.reverse()) await end(child);
    rmSync(this.home, { recursive: true, force: true, maxRetries: 10 });
  }

  protected spawn(program: string, args: string[], env: NodeJS.ProcessEnv = {}): ChildProcess {
    const { home } = this;
    // The environment is built anew and takes only PATH from the surrounding one. With HOME in the
    // temporary folder, settings of the user at the machine do not reach the browser.
    const own = { PATH: process.env['PATH'], HOME: home, XDG_RUNTIME_DIR: home, LANG: 'C.UTF-8' };
    const child = spawn(program, args, {
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...own, NO_AT_BRIDGE: '1', ...env },
    });
    this.children.push(child);
    // Standard output is a pipe, so the caller must read or resume it. A program whose pipe is
    // full would stop.
    return child;
  }

  /** What is still moving, or is just replaced, refuses. */
  private async act(command: string, selector: string, text?: string, fields = {}): Promise<void> {
    await until(`${command} on ${selector} "${text ?? ''}"`, async () => {
      // The element is looked up again at each attempt, since a reference to a replaced element is
      // stale. If nothing is found, the id is undefined, the command is refused and the next
      // attempt follows.
      await this.send(command, { id: await this.find(selector, text), ...fields });
      // A command that succeeds may answer with null, so true tells `until` that the work is done.
      return true;
    });
  }

  private async find(selector: string, text = ''): Promise<string | undefined> {
    // Takes the first visible match in document order. An empty text is contained in any string,
    // so then the selector alone decides.
    const script = `const [selector, text] = arguments;
      return [...document.querySelectorAll(selector)].find(
        (one) => one.checkVisibility() && (one.ariaLabel + one.textContent).includes(text))`;
    const found = await this.send('ExecuteScript', { script, args: [selector, text] });
    return found?.[ELEMENT];
  }
}

/** Speaks to the browser itself: its driver only translates to this, and is no package of Debian. */
export class Firefox extends Engine {
  private socket?: Socket;
  /**
   * The place in this list is the number of the message. Entries are not removed, so the length is
   * the next free number and an answer finds its caller by index.
   */
  private readonly waiting: ((error: { message: string } | null, value?: any) => void)[] = [];

  async start(): Promise<void> {
    // Port 0 lets the system choose a free one, so several runs do not collide. Firefox writes its
    // choice into the profile, where it is read below.
    const preferences = {
      'marionette.port': 0,
      'browser.download.folderList': 2,
      'browser.download.dir': this.home,
    };
    // Cuts the brackets off a JSON pair: `["marionette.port",0]` becomes
    // `user_pref("marionette.port",0);`.
    const lines = Object.entries(preferences).map((one) => `user_pref(${JSON.stringify(one).slice(1, -1)});`);
    await writeFile(join(this.home, 'user.js'), lines.join('\n'));
    this.spawn('firefox-esr', ['--headless', '--marionette', '--profile', this.home]).stdout!.resume();
    // The file does not exist until Firefox listens, so reading it is repeated.
    const port = await until('Firefox', () => readFile(join(this.home, 'MarionetteActivePort'), 'utf8'));
    this.socket = connect(Number(port), '127.0.0.1');
    // Without a listener, an error event would bring down the test process. The close event that
    // follows gives waiting callers their answer.
    this.socket.on('error', () => undefined);
    // Calls the whole list, finished entries included. A promise that is already settled ignores
    // the second answer.
    this.socket.on('close', () =>
      this.waiting.forEach((answer) => answer({ message: 'Firefox has ended.' })),
    );
    let received = Buffer.alloc(0);
    this.socket.on('data', (chunk) => {
      // A chunk may end in the middle of a message or hold several. Bytes are collected and cut,
      // not text, as the lengths count bytes and a character may be split.
      received = Buffer.concat([received, chunk]);
      for (;;) {
        const start = received.indexOf(':') + 1;
        // For `13:[1,0,null,{}]` the colon is at 2, so start is 3, the length is 13 and end is 16.
        // Without a colon start is 0, and the loop waits for more data.
        const end = start + Number(received.subarray(0, start - 1));
        if (!start || received.length < end) return;
        const message = JSON.parse(received.subarray(start, end).toString());
        received = received.subarray(end);
        // The first message is a greeting.
        if (Array.isArray(message)) this.waiting[message[1]](message[2], message[3]);
      }
    });
    await this.send('NewSession');
  }

  protected async send(command: string, fields: Record<string, unknown> = {}): Promise<any> {
    if (!this.socket?.writable) throw new Error('Firefox has ended.');
    // Uses the current length as number, and the promise below adds its entry in the same run, so
    // no other call can come between them.
    const text = JSON.stringify([0, this.waiting.length, `WebDriver:${command}`, fields]);
    this.socket.write(`${Buffer.byteLength(text)}:${text}`);
    return new Promise((resolve, reject) => {
      this.waiting.push((error, value) => (error ? reject(new Error(error.message)) : resolve(value.value)));
    });
  }
}

/** The engine of Safari, and of every browser on an iPhone. */
export class WebKit extends Engine {
  /**
   * Method and path, divided by a space. The trailing space in "POST " gives an empty path, which
   * means the session address itself.
   */
  private static readonly addresses: Record<string, string> = {
    NewSession: 'POST ',
    DeleteSession: 'DELETE ',
    Navigate: 'POST /url',
    ExecuteScript: 'POST /execute/sync',
    ElementClick: 'POST /element/{id}/click',
    ElementSendKeys: 'POST /element/{id}/value',
    SwitchToFrame: 'POST /frame',
    TakeScreenshot: 'GET /screenshot',
  };
  /**
   * Grows in two steps during start: first the address for creating sessions, then the one of the
   * session that was created.
   */
  private address = '';

  async start(): Promise<void> {
    // With -displayfd the server picks a free display and writes its number to standard output,
    // from where firstLine takes it.
    const screen = ['-displayfd', '1', '-screen', '0', '1280x800x24', '-nolisten', 'tcp', '-noreset'];
    const display = await firstLine(this.spawn('Xvfb', screen));
    // It does not tell which port it chose. Nobody is given one of these by chance.
    const port = 20_000 + (process.pid % 10_000);
    // A process id of 123456, for example, leads to port 23456.
    this.spawn('WebKitWebDriver', [`--port=${port}`], { DISPLAY: `:${display}` }).stdout!.resume();
    this.address = `http://127.0.0.1:${port}/session`;
    // Requests fail until the driver listens, so this is repeated. The session id may be appended
    // only afterwards, because NewSession goes to the address without it.
    const { sessionId } = await until('WebKit', () => this.send('NewSession', { capabilities: {} }));
    this.address += `/${sessionId}`;
  }

  /**
   * The session must be deleted while the driver still runs, hence before the base class ends it.
   * A failure is ignored, so that the programs are ended even if no session was ever opened.
   */
  override async close(): Promise<void> {
    // The driver does not take the browser with it.
    await this.send('DeleteSession').catch(() => undefined);
    await super.close();
  }

  protected async send(command: string, fields: Record<string, unknown> = {}): Promise<any> {
    const [method, path] = WebKit.addresses[command].split(' ');
    const response = await fetch(this.address + path.replace('{id}', String(fields['id'])), {
      method,
      body: method === 'POST' ? JSON.stringify(fields) : undefined,
    });
    // Read before the status is checked, as a refusal carries its message in the same field.
    const { value } = (await response.json()) as { value: any };
    if (!response.ok) throw new Error(value.message);
    return value;
  }
}
