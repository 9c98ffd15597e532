/*
 * Holds what the frame around the start steps shows. Brand, slides, legal links and website are
 * read once at creation; the theme and the two dialog flags are signals and can change later. It
 * provides its own ServerSettings, so a step inside the frame can open the settings dialog through
 * the signal read here. Creating the component also ends the loading state of the splash screen.
 */
import { ChangeDetectionStrategy, Component, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterOutlet } from '@angular/router';
import { settings } from '@core/environment/settings';
import { type ComponentLog, LOG } from '@core/logging/log';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { SliderComponent, SliderItemComponent } from '@kit/panels/slider.component';
import { SplashScreenService } from '@messaging/data-load/splash-screen.service';
import { TranslatePipe } from '@ngx-translate/core';
import { ExportLogsModalComponent } from '@widgets/log-export/export-logs-modal.component';
import { legalPagesOf, slidesOf } from './edition';
import { ServerSettings } from './server-settings';
import { ServerSettingsModalComponent } from './server-settings-modal.component';

/** The frame of all pages before the dashboard: slides, the page of the current step and a bar of links. */
@Component({
  selector: 'app-start',
  imports: [
    ExportLogsModalComponent,
    RouterOutlet,
    TranslatePipe,
    ServerSettingsModalComponent,
    SliderComponent,
    SliderItemComponent,
  ],
  templateUrl: './start.component.html',
  styleUrl: './start.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [ServerSettings],
})
export class StartComponent {
  private readonly session = inject(TolvarinService);
  private readonly developerTools = inject(DeveloperToolsService);

  /**
   * Must stay above slides and legalPages, since fields are initialised in order and both read it.
   */
  protected readonly appBrand = this.session.appType;
  protected readonly slides = slidesOf(this.appBrand);
  /**
   * Uses the session's default language as it is at creation: 'en' leads to /en/legalnotice,
   * unless the brand has paths of its own.
   */
  protected readonly legalPages = legalPagesOf(this.appBrand, this.session.defaultLanguage);
  protected readonly website = settings().websiteUrl;
  protected readonly developerToolsEnabled = this.developerTools.isFlagEnabled(
    DeveloperFlags.DevToolsEnabled,
  );
  /**
   * With requireSync the source has to emit at once on subscription, otherwise Angular throws
   * here. In return the signal is never undefined.
   */
  protected readonly isLightMode = toSignal(this.session.isLightMode, { requireSync: true });
  /**
   * The shared signal itself, not a copy of its value, so a change made by a step shows up here.
   */
  protected readonly showSettingsModal = inject(ServerSettings).isOpen;
  protected readonly showExportModal = signal(false);

  constructor() {
    inject(SplashScreenService).isLoading$.next(false);
  }

  @LOG('StartComponent')
  async getLog(): Promise<ComponentLog> {
    // Read when the log is collected, so it reports the server address of that moment.
    const { baseUrl, baseUrlFromRegistry } = this.session;
    return {
      showSettingsModal: this.showSettingsModal(),
      serverUrl: baseUrl,
      baseUrlFromRegistry,
      appBrand: this.appBrand,
      showExportModal: this.showExportModal(),
      developerToolsEnabled: this.developerToolsEnabled,
    };
  }

  protected showTools(): void {
    this.developerTools.showTools();
  }

  protected toggleTheme(): void {
    // Asks for the opposite of what is shown: 'dark' from light, 'default' from dark. Nothing is
    // set locally; the signal follows when the session emits.
    this.session.changeAppearance(this.isLightMode() ? 'dark' : 'default');
  }
}
