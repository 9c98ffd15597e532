import { ChangeDetectionStrategy, Component, type OnInit, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ChannelsService } from '@api/channels/channels.service';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { CollaboardLink } from '@core/models/chats/channel-extensions';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { loadedList } from '@kit/lists/loaded-list';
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
import { TranslatePipe } from '@ngx-translate/core';
import { type Observable, tap } from 'rxjs';
import { leaveWithoutTool } from '../extensions/marketplace-tool';
import { NameDialogComponent } from '../extensions/name-dialog.component';
import { linkIsValid, mayBeFramed, webAddress } from './board-address';

const TEXTS = 'dashboard.chats.sidebar.collaboard';
const MOST_LINKS = 50;
const naturalOrder = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** The side panel with a channel's links to whiteboards. It is created anew for each chat. */
@Component({
  selector: 'app-chat-collaboard',
  imports: [
    AsideComponent,
    AsideTitleComponent,
    ButtonComponent,
    IconButtonComponent,
    IconComponent,
    InfoBannerComponent,
    LoadFailedComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    RovingListDirective,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './chat-collaboard.component.html',
  styleUrl: '../extensions/extension-panel.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatCollaboardComponent implements OnInit {
  readonly chat = input.required<Chat>();
  private readonly channels = inject(ChannelsService);
  private readonly sidebar = inject(ChatMessagesSidebarService);
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();

  protected readonly currentOpenCollaboard = toSignal(this.channels.openCollaboard$, { requireSync: true });
  private readonly channelId = computed(() => this.chat().id);
  protected readonly links = loadedList(() =>
    this.channels.listCollaboards(this.channelId()).pipe(tap((links) => this.onLinks(links))),
  );
  protected readonly collaboards = computed(() =>
    this.links.items().toSorted((a, b) => naturalOrder.compare(a.name, b.name)),
  );
  protected readonly limitReached = computed(() => this.collaboards().length >= MOST_LINKS);

  constructor() {
    leaveWithoutTool(MarketplaceToolsEnum.Collaboard, () => this.close());
  }

  ngOnInit(): void {
    const { type, membership } = this.chat();
    if (type !== ChatTypeEnum.Channel || !membership.isMember) this.back();
  }

  protected back(): void {
    this.sidebar.setSidebar(ChatSidebarType.ChatInfo);
  }

  protected close(): void {
    this.sidebar.setSidebar(null);
    this.channels.closeCollaboard();
  }

  protected mayEdit({ createdBy }: CollaboardLink): boolean {
    return createdBy === this.session.userInfo?.id || this.chat().membership.mayManage;
  }

  /** A link to any other site than the whiteboard service opens like a link in a message. */
  protected open(board: CollaboardLink): void {
    const address = webAddress(board.link);
    if (mayBeFramed(board.link)) {
      this.channels.openCollaboard(board);
      this.sidebar.uncoverChat();
    } else if (address) window.open(address, '_blank', 'noopener,noreferrer');
    else this.showToast(DialogMessageKind.error, `${TEXTS}.gdms.openCollaboard.failed`);
  }

  /** Without a link, the dialog adds one. */
  protected async openNameDialog(board?: CollaboardLink): Promise<void> {
    if (!board && this.limitReached())
      return this.showToast(DialogMessageKind.error, `${TEXTS}.overview.limitReached`);
    const mode = board ? 'editModal' : 'createModal';
    const change = board ? 'editCollaboard' : 'createCollaboard';
    const link = {
      label: `${TEXTS}.createModal.content.inputLabel.url`,
      fault: (address: string) => {
        if (!webAddress(address)) return `${TEXTS}.createModal.invalidLink`;
        return linkIsValid(address) ? '' : `${TEXTS}.createModal.otherSite`;
      },
    };
    await this.dialogs.open(async () => NameDialogComponent, {
      request: {
        header: `${TEXTS}.${mode}.header`,
        nameLabel: `${TEXTS}.${mode}.content.inputLabel.name`,
        confirm: `${TEXTS}.${mode}.footer.confirmButton`,
        failure: `${TEXTS}.gdms.${change}.failed`,
        name: board?.name ?? '',
        isUnchanged: (name) => name.trim() === board?.name,
        link: board ? undefined : link,
        save: (name, address) =>
          this.report(
            change,
            board
              ? this.channels.editCollaboard(board.id, name)
              : this.channels.createCollaboard(this.channelId(), address, name),
          ),
      },
    });
    this.links.reload();
  }

  protected async openDeleteDialog({ id, name }: CollaboardLink): Promise<void> {
    await this.dialogs.confirm({
      title: `${TEXTS}.deleteModal.header`,
      message: `${TEXTS}.deleteModal.content`,
      parameters: { name },
      confirm: `${TEXTS}.deleteModal.deleteButton`,
      cancel: `${TEXTS}.deleteModal.cancelButton`,
      danger: true,
      action: () => this.report('deleteCollaboard', this.channels.deleteCollaboard(id)),
      failure: `${TEXTS}.gdms.deleteCollaboard.failed`,
    });
    this.links.reload();
  }

  private onLinks(links: CollaboardLink[] | ApiError): void {
    if (links instanceof ApiError)
      return console.error('[Error] ChatCollaboardComponent.getCollaboards failed to get collaboards', links);
    // The open board shows its name, too.
    const board = links.find(({ id }) => id === this.currentOpenCollaboard()?.id);
    if (board) this.channels.openCollaboard(board);
  }

  /** Tells that a change was made. Why it was refused is for its dialog to say. */
  private report(
    change: 'createCollaboard' | 'deleteCollaboard' | 'editCollaboard',
    answer$: Observable<unknown>,
  ): Observable<unknown> {
    const failure = change.replace('Collaboard', ' collaboard');
    return answer$.pipe(
      tap((answer) => {
        if (answer instanceof ApiError)
          console.error(`[ERROR] ChatCollaboardComponent.${change} failed to ${failure}`, answer);
        else this.showToast(DialogMessageKind.success, `${TEXTS}.gdms.${change}`);
      }),
    );
  }

  private showToast(kind: DialogMessageKind, text: string): void {
    this.messages.showToastWithHtml(kind, text).subscribe();
  }
}
