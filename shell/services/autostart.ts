import { IPCCalls } from '@base/ipc-calls';
import { type Host, messageOf } from '../host';
import type { LoginItem } from '../runtime/desktop-runtime';
import type { Logger } from './logger';

/** Start at login. The page gets the state that it asked for at once, and the true one should the system refuse. */
export class Autostart {
  private readonly autoLauncher: LoginItem;
  /** As the system last confirmed it. */
  private autoLauncherActive = false;
  private wanted?: { isActive: boolean };
  /** The system gets one question or change at a time. */
  private queue: Promise<void>;

  constructor(
    { runtime, messages, edition }: Host,
    private readonly logger: Logger,
  ) {
    this.autoLauncher = runtime.loginItem(edition.appString);
    this.queue = this.readState();
    messages.notice(IPCCalls.RMActivateAutolauncher, [], () => this.change(true));
    messages.notice(IPCCalls.RMDeactivateAutolauncher, [], () => this.change(false));
    messages.blocking(
      IPCCalls.RMGetAutolauncherState,
      [],
      () => this.wanted?.isActive ?? this.autoLauncherActive,
    );
  }

  private async readState(): Promise<void> {
    try {
      this.autoLauncherActive = await this.autoLauncher.isEnabled();
      this.logger.write(`[main] [INFO] Autostart: ${this.autoLauncherActive}`);
    } catch (error) {
      this.logger.write(`[main] [ERROR] Could not retrieve autoLaunch state: ${messageOf(error)}`);
    }
  }

  private change(isActive: boolean): void {
    const wanted = (this.wanted = { isActive });
    this.queue = this.queue.then(async () => {
      try {
        await this.autoLauncher.setEnabled(isActive);
        this.autoLauncherActive = isActive;
      } catch (error) {
        this.logger.write(`[main] [ERROR] Could not change autoLaunch state: ${messageOf(error)}`);
      }
      if (this.wanted === wanted) this.wanted = undefined;
    });
  }
}
