import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { TranslatePipe } from '@ngx-translate/core';

/** What stands beside the list while no contact is chosen. */
@Component({
  selector: 'app-contact-default',
  imports: [IconComponent, TranslatePipe],
  template: `
    <app-icon [icon]="icon" />
    <h2>{{ 'dashboard.contacts.empty' | translate }}</h2>
    <p>{{ 'dashboard.contacts.emptyHint' | translate }}</p>
  `,
  host: { class: 'empty-state' },
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ContactDefaultComponent {
  protected readonly icon = IconBaseEnum.Group;

  constructor() {
    const panes = inject(ResponsiveWebAppService);
    panes.setShowContactlist(true);
    panes.setShowNavigationbar(true);
  }
}
