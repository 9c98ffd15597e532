import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';

/** What stands beside the list while no contact is chosen. */
@Component({
  selector: 'app-contact-default',
  imports: [IconComponent],
  template: '<app-icon [icon]="icon" />',
  styles: `
    :host {
      margin: auto;
    }

    app-icon {
      width: 64px;
      height: 64px;
      --icon-ink: var(--icon-faint);
    }
  `,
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
