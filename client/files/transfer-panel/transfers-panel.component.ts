/*
 * Shows the title, the two tabs and the list of the chosen kind. The active type comes in as an
 * input and goes on to the list, while a click on a tab writes to `RightSidebarService`. The panel
 * holds no selection of its own, so the highlight and the list move only when the host passes the
 * new type.
 */
import { ChangeDetectionStrategy, Component, inject, input, output } from '@angular/core';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { TabsHeadComponent, TabsHeadItemComponent } from '@kit/tabs/tabs-head.component';
import { TranslatePipe } from '@ngx-translate/core';
import { CloudRightUploadComponent } from './cloud-right-upload.component';

/** The right sidebar's panel for uploads and downloads. */
@Component({
  selector: 'app-transfers-panel',
  imports: [
    AsideTitleComponent,
    CloudRightUploadComponent,
    TabsHeadComponent,
    TabsHeadItemComponent,
    TranslatePipe,
  ],
  template: `
    <app-aside-title (onClose)="onClose.emit()">{{
      'dashboard.cloud.sidebar.title' | translate
    }}</app-aside-title>
    <app-tabs-head>
      @for (tab of tabs; track tab.type) {
        <app-tabs-head-item [active]="tab.type === activeSidebarType()" (click)="open(tab.type)">{{
          tab.text | translate
        }}</app-tabs-head-item>
      }
    </app-tabs-head>
    <app-cloud-right-upload [activeSidebarType]="activeSidebarType()" />
  `,
  styles: `
    :host {
      display: flex;
      flex-direction: column;
    }

    app-aside-title,
    app-tabs-head {
      flex: none;
    }

    app-tabs-head {
      margin: var(--space-4) var(--space-4) var(--space-3);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TransfersPanelComponent {
  /**
   * With null, or a type that is not among `tabs`, no tab is highlighted.
   */
  readonly activeSidebarType = input<ActiveSidebarTypeEnum | null>(null);
  readonly onClose = output<void>();
  private readonly sidebar = inject(RightSidebarService);

  /**
   * Shown in this order. `type` is also the tracking key of the template's loop, so it has to be
   * unique.
   */
  protected readonly tabs = [
    { type: ActiveSidebarTypeEnum.CloudUpload, text: 'dashboard.cloud.uploads' },
    { type: ActiveSidebarTypeEnum.CloudDownload, text: 'dashboard.cloud.downloads' },
  ];

  protected open(type: ActiveSidebarTypeEnum): void {
    // Compares with the input rather than the service, so a click on the highlighted tab changes
    // nothing.
    if (type !== this.activeSidebarType()) this.sidebar.setActiveSidebarType(type);
  }
}
