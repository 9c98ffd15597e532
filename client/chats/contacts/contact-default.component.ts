/*
 * Draws a group icon with a translated heading and hint, and on construction asks for the contact
 * list and the navigation bar to be shown.
 */
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { IconComponent } from '@kit/icon/icon.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { TranslatePipe } from '@ngx-translate/core';

/** What stands beside the list while no contact is chosen. */
@Component({
  selector: 'app-contact-default',
  imports: [IconComponent, TranslatePipe],
  template: `
    <app-icon icon="group" />
    <h2>{{ 'dashboard.contacts.empty' | translate }}</h2>
    <p>{{ 'dashboard.contacts.emptyHint' | translate }}</p>
  `,
  host: { class: 'empty-state' },
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ContactDefaultComponent {
  constructor() {
    const panes = inject(ResponsiveWebAppService);
    // Takes back what the profile sets on opening; with the list unwanted, a narrow window would
    // show the pane without it.
    panes.setShowContactlist(true);
    panes.setShowNavigationbar(true);
  }
}
