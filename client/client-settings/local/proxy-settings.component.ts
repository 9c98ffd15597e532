import { ChangeDetectionStrategy, Component, inject, viewChild } from '@angular/core';
import { FormCare } from '@kit/modal/form-care';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { ProxySettingsFormComponent } from '@widgets/proxy/proxy-settings-form.component';

/** How the desktop client reaches the network. */
@Component({
  selector: 'app-proxy-settings',
  imports: [CardComponent, ProxySettingsFormComponent, SettingsPageComponent],
  template: `
    <app-settings-page title="dashboard.settings.proxy.title" icon="proxy">
      <app-card description="dashboard.settings.proxy.description"><app-proxy-settings-form /></app-card>
    </app-settings-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ProxySettingsComponent {
  private readonly form = viewChild(ProxySettingsFormComponent);

  constructor() {
    inject(FormCare).askWhile(() => !!this.form()?.isEdited());
  }
}
