import { ChangeDetectionStrategy, Component, inject, input, output } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { loadedList } from '@kit/lists/loaded-list';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { map } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';

/** How many messages were sent and read in a channel. */
@Component({
  selector: 'app-channel-statistics',
  imports: [DIALOG_PARTS, IconComponent, LoadFailedComponent, SpinnerComponent],
  template: `
    <app-modal [width]="420" (close)="closed.emit()">
      <app-modal-head>{{ 'dashboard.companySettings.channels.statistics.title' | translate }}</app-modal-head>
      <app-modal-content>
        @for (line of lines.items(); track line.label) {
          <p>
            <app-icon [icon]="line.icon" />
            <span>{{ line.label | translate }}</span>
            <b>{{ line.count }}</b>
          </p>
        }
        @if (lines.isLoading()) {
          <app-spinner />
        } @else if (lines.hasFailed()) {
          <app-load-failed (retry)="lines.reload()" />
        }
      </app-modal-content>
    </app-modal>
  `,
  styles: `
    app-modal-content {
      min-height: 96px;
    }

    p {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      height: 48px;
    }

    p + p {
      border-block-start: 1px solid var(--line);
    }

    b {
      margin-inline-start: auto;
      color: var(--text);
      font: var(--type-heading);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChannelStatisticsComponent {
  readonly channel = input.required<Chat>();
  readonly closed = output<void>();
  private readonly manage = inject(ManageService);
  private readonly companyId = inject(CompanySettingsService).companyId();

  protected readonly lines = loadedList(() =>
    this.manage.getChannelStatics(this.companyId, this.channel().id).pipe(
      map((answer) =>
        answer instanceof ApiError
          ? answer
          : [
              {
                icon: IconBaseEnum.SendMessageBig,
                label: 'dashboard.companySettings.channels.statistics.msgSent',
                count: answer.numMessagesSentTotal,
              },
              {
                icon: IconBaseEnum.VisibilityOn,
                label: 'dashboard.companySettings.channels.statistics.msgRead',
                count: answer.numMessagesReadTotal,
              },
            ],
      ),
    ),
  );
}
