import { inject, Injectable } from '@angular/core';
import { FeedbackService } from '@core/services/feedback.service';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { TranslateService } from '@ngx-translate/core';

/** Between two checks, and how long the banner stays. */
const updateTimerInterval = 3_600_000;

/** Asks the desktop shell for updates, and offers one that it has downloaded. */
@Injectable({ providedIn: 'root' })
export class UpdateService {
  private readonly shell = inject(ShellBridgeService).shellBridge;
  private readonly feedback = inject(FeedbackService);
  private readonly translate = inject(TranslateService);

  constructor() {
    const isSwitchedOff = inject(TolvarinService).autoUpdateFromRegistry;
    if (!this.shell || isSwitchedOff) return;
    this.shell.onUpdateAvailable((name) => this.updateAvaiable(name));
    this.shell.onUpdateNotAvailable((version) => this.updateNotAvaiable(version));
    this.shell.onUpdateError((message) => this.updateError(message));
    setInterval(() => this.checkForUpdate(), updateTimerInterval);
  }

  checkForUpdate(): void {
    console.log('[UPDATE] Check for update');
    this.shell?.checkForUpdates();
  }

  installUpdate(): void {
    console.log('[UPDATE] Install update.');
    this.shell?.installUpdate();
  }

  private updateAvaiable(releaseName: string): void {
    console.log(`[UPDATE] Update available: ${releaseName}`);
    this.translate.get('dashboard.settings.update.available').subscribe((text: string) =>
      this.feedback.setFeedback({
        type: 'success',
        text,
        milliseconds: updateTimerInterval,
        callback: () => this.installUpdate(),
      }),
    );
  }

  private updateNotAvaiable(version: string): void {
    console.log(`[UPDATE]: Client is up to date: ${version}`);
  }

  private updateError(message: string): void {
    console.log(`[UPDATE] Error: ${message}`);
  }
}
