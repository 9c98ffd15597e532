import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { ProxySettingsFormComponent } from './proxy-settings-form.component';

/** The proxy form as the last section of a dialog about the connection. Saving starts the page anew. */
@Component({
  selector: 'app-proxy-section',
  imports: [ProxySettingsFormComponent, TranslatePipe],
  template: `
    <h3>{{ heading() | translate }}</h3>
    <p>{{ description() | translate }}</p>
    <app-proxy-settings-form (afterSave)="reload()" />
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-2);
      margin-block-start: var(--space-5);
      outline: none;
    }

    h3 {
      font-weight: 600;
      color: var(--text);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ProxySectionComponent {
  /** Translation keys. */
  readonly heading = input('dashboard.settings.proxy.title');
  readonly description = input('dashboard.settings.proxy.description');

  protected reload(): void {
    location.reload();
  }
}
