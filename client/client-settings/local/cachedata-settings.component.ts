import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { type Feedback, FeedbackService } from '@core/services/feedback.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { TranslateService } from '@ngx-translate/core';

/** Empties the cache of downloads. Keys, drafts and the messages kept for the search stay. */
@Component({
  selector: 'app-cachedata-settings',
  imports: [ButtonComponent, CardComponent, SettingsPageComponent],
  template: `
    <app-settings-page title="dashboard.settings.cachedata.title">
      <app-card description="dashboard.settings.cachedata.description">
        <app-button
          text="dashboard.settings.cachedata.clearButton"
          buttonType="containedButton"
          (clicked)="clear()"
        />
      </app-card>
    </app-settings-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CachedataSettingsComponent {
  private readonly session = inject(TolvarinService);
  private readonly feedback = inject(FeedbackService);
  private readonly translations = inject(TranslateService);

  protected async clear(): Promise<void> {
    const cache = this.session.cacheStorage;
    try {
      // Entry by entry: the session goes on using this cache.
      if (cache) await Promise.all((await cache.keys()).map((request) => cache.delete(request)));
      this.report('success', 'dashboard.settings.cachedata.cleared');
    } catch {
      this.report('error', 'dashboard.settings.cachedata.failed');
    }
  }

  private report(type: Feedback['type'], key: string): void {
    this.feedback.setFeedback({ type, text: this.translations.instant(key) as string, milliseconds: 3000 });
  }
}
