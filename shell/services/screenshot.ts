import { IPCCalls } from '@base/ipc-calls';
import type { CaptureSources } from '@base/shell-bridge';
import { number } from '../bridge/checks';
import { TAKE_SCREENSHOT } from '../bridge/create-bridge';
import type { Host } from '../host';
import { SHELL_PAGES } from '../local-files';
import type { ShellWindow } from '../runtime/desktop-runtime';
import { displayMatching } from '../window/placement';
import type { TolvarinWindow } from '../window/tolvarin-window';
import type { Logger } from './logger';

const SIZE = { width: 94, height: 64 };
const MARGIN = 10;

/** Screenshot mode, in which a small window with a button stands in for the main one; and what a call can share. */
export class Screenshot {
  private window?: ShellWindow;
  private isActive = false;
  private capture?: Promise<unknown>;

  constructor(
    private readonly host: Host,
    private readonly logger: Logger,
    private readonly main: TolvarinWindow,
  ) {
    host.messages.notice(IPCCalls.RMActivateScreenshotMode, [], () => this.activate());
    host.messages.request(IPCCalls.RMGetMediaSources, [], () => this.getMediaSources());
    host.messages.notice(
      TAKE_SCREENSHOT,
      [number],
      (ratio) => (this.capture = this.takeScreenshots(ratio)),
      'capture',
    );
  }

  private async activate(): Promise<void> {
    const wasActive = this.isActive;
    this.isActive = true;
    await this.main.window?.minimize();
    if (!wasActive) this.createScreenShotWindow();
  }

  private createScreenShotWindow(): void {
    const { runtime } = this.host;
    const { bounds } = displayMatching(runtime.displays(), this.main.window!.placement().bounds);
    const x = bounds.x + bounds.width - MARGIN - SIZE.width;
    const y = bounds.y + bounds.height - MARGIN - SIZE.height;
    const window = (this.window = runtime.createWindow({ kind: 'capture', title: '', x, y, ...SIZE }));
    window.once('closed', async () => {
      this.isActive = false;
      // Any earlier, and the main window would be in the picture.
      await this.capture?.catch(() => undefined);
      this.main.window?.show();
    });
    window.once('ready-to-show', () => window.show());
    window.load(`${runtime.origin}${SHELL_PAGES}screenshot.html`);
  }

  private async takeScreenshots(devicePixelRatio: number): Promise<void> {
    const { window } = this;
    try {
      await window?.hide();
      for (const picture of await this.host.runtime.captureScreens(
        this.getScreenshotDimensions(devicePixelRatio).width,
      ))
        this.main.window?.send(IPCCalls.MRScreenshotTaken, picture);
    } finally {
      window?.destroy();
    }
  }

  private getScreenshotDimensions(devicePixelRatio: number): { width: number; height: number } {
    const [{ workArea }] = this.host.runtime.displays();
    const side = Math.round(Math.max(workArea.width, workArea.height) * devicePixelRatio);
    return { width: side, height: side };
  }

  private getMediaSources(): Promise<CaptureSources> {
    return this.host.runtime.captureSources().catch((error: unknown) => {
      this.logger.write(`[ERROR] Retrieving the media sources failed: ${String(error)}`);
      return { screens: [], windows: [] };
    });
  }
}
