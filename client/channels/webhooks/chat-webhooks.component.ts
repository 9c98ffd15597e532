import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  type OnInit,
  computed,
  inject,
  input,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ChannelsService } from '@api/channels/channels.service';
import { saveAsFile } from '@base/save-file';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { injectCopy } from '@core/dialogs/inject-copy';
import type { ChannelWebhook } from '@core/models/chats/channel-extensions';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectPermissions } from '@core/store/permissions';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { PagedList } from '@kit/lists/paged-list';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { injectDialogs } from '@kit/modal/dialogs';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { ChatMessagesSidebarService, ChatSidebarType } from '@messaging/chats/chat-messages-sidebar.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { leaveWithoutTool } from '../extensions/marketplace-tool';
import { NameDialogComponent } from '../extensions/name-dialog.component';

const TEXTS = 'dashboard.chats.sidebar.webhooks';
const PAGE_SIZE = 50;

/** The side panel in which a manager keeps a channel's webhooks. It is created anew for each chat. */
@Component({
  selector: 'app-chat-webhooks',
  imports: [
    AsideComponent,
    AsideTitleComponent,
    ButtonComponent,
    IconButtonComponent,
    IconComponent,
    InfiniteScrollDirective,
    InfoBannerComponent,
    LoadFailedComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    RovingListDirective,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './chat-webhooks.component.html',
  styleUrl: '../extensions/extension-panel.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatWebhooksComponent implements OnInit {
  readonly chat = input.required<Chat>();
  private readonly channels = inject(ChannelsService);
  private readonly sidebar = inject(ChatMessagesSidebarService);
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();
  private readonly permissions = inject(Store).selectSignal(selectPermissions);
  protected readonly copyToClipBoard = injectCopy(
    'dashboard.cloud.shareLink.copy.success',
    `${TEXTS}.gdms.failedToCopy`,
  );

  protected readonly isLight = toSignal(this.session.isLightMode, { requireSync: true });
  protected readonly mayEdit = computed(
    () => !!this.permissions()?.createWebhooks && this.chat().membership.mayManage,
  );
  protected readonly webhooks = new PagedList<ChannelWebhook>({
    pageSize: PAGE_SIZE,
    fetch: (offset) => this.channels.listWebhooks(this.chat().id, PAGE_SIZE, offset),
    onAnswer: (page) => {
      if (!(page instanceof ApiError)) return;
      logFailure('listWebhooks failed to list webhooks', page);
      // Also where the old entries stay: they may lack a change whose answer was lost.
      this.webhooks.hasFailed.set(true);
    },
  });

  constructor() {
    leaveWithoutTool(MarketplaceToolsEnum.Webhooks, () => this.back());
    inject(DestroyRef).onDestroy(() => this.webhooks.stop());
  }

  ngOnInit(): void {
    const { type, membership } = this.chat();
    if (type === ChatTypeEnum.Channel && membership.mayManage) this.webhooks.restart();
    else this.back();
  }

  protected back(): void {
    this.sidebar.setSidebar(ChatSidebarType.ChatInfo);
  }

  protected close(): void {
    this.sidebar.setSidebar(null);
  }

  /** Without a webhook, the dialog creates one. */
  protected openNameDialog(webhook?: ChannelWebhook): void {
    const mode = webhook ? 'editModal' : 'createModal';
    void this.dialogs.open(async () => NameDialogComponent, {
      request: {
        header: `${TEXTS}.${mode}.header`,
        content: `${TEXTS}.${mode}.content`,
        nameLabel: `${TEXTS}.${mode}.content.inputLabel`,
        confirm: `${TEXTS}.${mode}.footer.confirmButton`,
        failure: () => {
          if (!webhook) return `${TEXTS}.gdms.failedToAddWebhook`;
          return `${TEXTS}.gdms.${this.find(webhook.id) ? 'failedToEditWebhook' : 'gone'}`;
        },
        name: webhook?.name ?? '',
        isUnchanged: (name) => name === webhook?.name,
        help: {
          text: `${TEXTS}.createModal.footer.infoButton`,
          run: () => void this.downloadConfigureWebhooksPDF(),
        },
        save: (name) => (webhook ? this.editWebhook(webhook, name) : this.addWebhook(name)),
      },
    });
  }

  protected openDeleteDialog({ id, name }: ChannelWebhook): void {
    void this.dialogs.confirm({
      title: `${TEXTS}.deleteModal.header`,
      message: `${TEXTS}.deleteModal.content`,
      parameters: { name },
      confirm: `${TEXTS}.deleteModal.deleteButton`,
      danger: true,
      action: () => this.deleteWebhook(id),
      failure: `${TEXTS}.gdms.failedToDeleteWebhook`,
    });
  }

  private async addWebhook(name: string): Promise<true | ApiError> {
    const known = new Set(this.webhooks.items().map(({ id }) => id));
    const webhook = await firstValueFrom(this.channels.createWebhook(this.chat().id, name));
    if (webhook instanceof ApiError)
      return this.settle('addWebhook failed to add webhook', webhook, () =>
        this.webhooks.items().some((item) => !known.has(item.id) && item.name === name),
      );
    // It is the last in the server's order too, so the offset holds; a later page merges it by id.
    this.webhooks.items.update((items) => [...items.filter(({ id }) => id !== webhook.id), webhook]);
    // An earlier press may have made another one, unseen.
    if (this.webhooks.hasFailed()) this.webhooks.loadNext();
    return true;
  }

  private async editWebhook({ id }: ChannelWebhook, name: string): Promise<true | ApiError> {
    const result = await firstValueFrom(this.channels.editWebhook(id, null, name));
    if (result !== true)
      return this.settle('editWebhook failed to edit webhook', result, () => this.find(id)?.name === name);
    this.webhooks.restart();
    return true;
  }

  private async deleteWebhook(id: number): Promise<true | ApiError> {
    const result = await firstValueFrom(this.channels.deleteWebhook(id));
    if (result !== true)
      return this.settle('deleteWebhook failed to delete webhook', result, () => !this.find(id));
    this.webhooks.items.update((items) => items.filter((webhook) => webhook.id !== id));
    this.webhooks.skip();
    // A page that is under way may have been cut before or after the deletion.
    if (this.webhooks.isLoading()) this.webhooks.restart();
    return true;
  }

  /** A change may have been made although its answer was lost, or by somebody else before. The list tells. */
  private async settle(what: string, error: ApiError, isDone: () => boolean): Promise<true | ApiError> {
    logFailure(what, error);
    await this.webhooks.refresh();
    return isDone() || error;
  }

  private find(webhookId: number): ChannelWebhook | undefined {
    return this.webhooks.items().find(({ id }) => id === webhookId);
  }

  private async downloadConfigureWebhooksPDF(): Promise<void> {
    const language = this.session.userLanguage === 'de' ? 'de' : 'en';
    const bytes = await fetch(`./assets/pdf/webhooks_doc_${language}.pdf`)
      .then((response) => (response.ok ? response.arrayBuffer() : null))
      .catch(() => null);
    if (bytes) saveAsFile(new Blob([bytes], { type: 'application/pdf' }), 'Webhooks_Doc.pdf');
    else this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
  }
}

function logFailure(what: string, error: ApiError): void {
  console.error(`[ERROR] ChatWebhooksComponent.${what}`, error);
}
