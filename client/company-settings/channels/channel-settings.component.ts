import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  signal,
  untracked,
} from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { ChannelTypeEnum, type Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { injectQuery } from '@core/request/query';
import { IconBaseEnum } from '@kit/icon/icon-table';
import type { FilterMenu } from '@kit/lists/options-list.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { AddButtonComponent } from '@kit/settings/add-button.component';
import { TablePageComponent } from '@kit/settings/table-page.component';
import { TableCellDirective } from '@kit/table/table-cell.directive';
import { TableComponent } from '@kit/table/table.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { TableToolsComponent } from '../table-tools.component';
import {
  channelButtons,
  ChannelSettingsTableButtons as Button,
  ChannelSettingsTableDataManager,
  type ChannelTableHost,
  visibilityButtonOf,
} from './channel-table';

const TEXTS = 'dashboard.companySettings.channels';

const filterMenus: FilterMenu[] = [
  {
    key: 'channelType',
    header: `${TEXTS}.filters.type.header`,
    placeholder: `${TEXTS}.filters.type.placeholder`,
    multiple: true,
    options: (['public', 'password', 'contactGroup', 'company', 'closed', 'encrypted'] as const).map(
      (type) => ({
        value: type.toLowerCase(),
        text: `${TEXTS}.item.type.${type}`,
      }),
    ),
  },
  {
    key: 'visible',
    header: `${TEXTS}.filters.visibility.header`,
    placeholder: `${TEXTS}.filters.visibility.placeholder`,
    options: [
      { value: null, text: `${TEXTS}.filters.visibility.placeholder` },
      { value: true, text: `${TEXTS}.filters.visibility.options.visible` },
      { value: false, text: `${TEXTS}.filters.visibility.options.hidden` },
    ],
  },
];

const SELECTION_ICONS: Partial<Record<Button, IconBaseEnum>> = {
  [Button.ChangeVisibilityOn]: IconBaseEnum.VisibilityOn,
  [Button.ChangeVisibilityOff]: IconBaseEnum.VisibilityOff,
  [Button.Delete]: IconBaseEnum.Trash,
};

/** A contact group or a directory server decides over such a channel's name, members and end. */
const isManagedElsewhere = ({ groupId, ldapName }: Chat): boolean => !!(groupId || ldapName);

/** Lists all channels of the organisation, with what an administrator may do to them. */
@Component({
  selector: 'app-channels-settings',
  imports: [
    AddButtonComponent,
    FormatDatePipe,
    TableCellDirective,
    TableComponent,
    TablePageComponent,
    TableToolsComponent,
    TranslatePipe,
  ],
  templateUrl: './channel-settings.component.html',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChannelSettingsComponent implements ChannelTableHost {
  private readonly administration = inject(CompanySettingsService);
  private readonly manage = inject(ManageService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();
  private readonly query = injectQuery();
  readonly companyId = this.administration.companyId();
  readonly permissions = this.administration.permissions;

  protected readonly filterMenus = filterMenus;
  protected readonly table = new ChannelSettingsTableDataManager(this, this.manage);
  protected readonly channelsCount = signal<number | null>(null);
  protected readonly selectedChannels = signal<Chat[]>([]);

  protected readonly selectionButtons = computed(() => {
    const channels = this.selectedChannels();
    if (!channels.length) return [];
    const { adminEditChannels, adminDeleteChannels } = this.permissions();
    const areAlike = channels.every(
      ({ channelType, visible }) => channelType === ChannelTypeEnum.Closed && visible === channels[0].visible,
    );
    const offered = [
      adminEditChannels && areAlike && visibilityButtonOf(channels[0]),
      adminDeleteChannels && Button.Delete,
    ];
    return channelButtons
      .filter(({ id }) => offered.includes(id))
      .map((button) => ({
        ...button,
        icon: SELECTION_ICONS[button.id],
        callbackFn: () => this.act(button.id, channels),
      }));
  });

  constructor() {
    this.reload();
    inject(DestroyRef).onDestroy(() => this.table.destroy());
    // The rows' buttons follow the rights.
    effect(() => {
      this.permissions();
      untracked(() => this.table.refreshRows());
    });
  }

  act(button: Button, channels: Chat[]): void {
    const [channel] = channels;
    if (!channel) return;
    const actions: Record<Button, () => Promise<unknown>> = {
      [Button.ChannelStatistics]: () =>
        this.dialogs.open(
          () => import('./channel-statistics.component').then((m) => m.ChannelStatisticsComponent),
          { channel },
        ),
      [Button.ChannelManagers]: () =>
        this.dialogs.open(
          () =>
            import('./channel-permissions-management.component').then(
              (m) => m.ChannelPermissionsManagementComponent,
            ),
          { selectedChannel: channel },
        ),
      [Button.ChangeVisibilityOn]: () => this.changeVisibility(channels, true),
      [Button.ChangeVisibilityOff]: () => this.changeVisibility(channels, false),
      [Button.Edit]: () => this.edit(channel),
      [Button.Delete]: () => this.delete(channels),
    };
    void actions[button]();
  }

  protected async create(): Promise<void> {
    const load = () =>
      import('./create-company-channel.component').then((m) => m.CreateCompanyChannelComponent);
    await this.dialogs.open(load, { onChange: () => this.reload() });
  }

  private async edit(channel: Chat): Promise<void> {
    const inputs = { channel, onChange: () => this.reload() };
    await (isManagedElsewhere(channel)
      ? this.dialogs.open(
          () => import('./group-channel.component').then((m) => m.GroupChannelComponent),
          inputs,
        )
      : this.dialogs.open(
          () => import('./edit-company-channel.component').then((m) => m.EditCompanyChannelComponent),
          inputs,
        ));
  }

  private async delete(channels: Chat[]): Promise<void> {
    const kept = channels.find(isManagedElsewhere);
    if (kept) {
      return void this.messages.showNotice(
        DialogMessageKind.info,
        `${TEXTS}.cannotEditChannelModel.title`,
        `${TEXTS}.cannotEditChannelModel.${kept.groupId ? 'KGText' : 'LDAPText'}`,
        { name: kept.name },
      );
    }
    const onDeleted = (deleted: Chat[]) => {
      this.table.removeItems(deleted);
      void this.loadCount();
    };
    await this.dialogs.open(
      () => import('./delete-channels.component').then((m) => m.DeleteChannelsComponent),
      { channels, onDeleted },
    );
  }

  private async changeVisibility(channels: Chat[], visible: boolean): Promise<void> {
    const texts = 'dashboard.companySettings.channel.editVisibility';
    const ids = channels.map(({ id }) => id);
    await this.dialogs.confirm({
      title: `${texts}.title`,
      message: channels.length > 1 ? `${texts}.description.plural` : `${texts}.description`,
      confirm: `${texts}.ok`,
      failure: `${texts}.failed`,
      action: async () => {
        const answer = await firstValueFrom(this.manage.setChannelsVisibility(this.companyId, ids, visible));
        this.reload();
        return answer;
      },
    });
  }

  private reload(): void {
    this.table.initialize(true);
    void this.loadCount();
  }

  private async loadCount(): Promise<void> {
    const count = await this.query(this.manage.getChannelsCount(this.companyId));
    this.channelsCount.set(count instanceof ApiError ? null : count);
  }
}
