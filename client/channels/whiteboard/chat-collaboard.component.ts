import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  type OnInit,
  computed,
  inject,
  input,
  signal,
} from '@angular/core';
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
import { type Observable, type Subscription, firstValueFrom } from 'rxjs';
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
  protected readonly state = signal<'loading' | 'loaded' | 'failed'>('loading');
  private readonly links = signal<CollaboardLink[]>([]);
  protected readonly collaboards = computed(() =>
    [...this.links()].sort((a, b) => naturalOrder.compare(a.name, b.name)),
  );
  protected readonly limitReached = computed(() => this.links().length >= MOST_LINKS);
  private request?: Subscription;

  constructor() {
    leaveWithoutTool(MarketplaceToolsEnum.Collaboard, () => this.close());
    inject(DestroyRef).onDestroy(() => this.request?.unsubscribe());
  }

  ngOnInit(): void {
    const { type, membership } = this.chat();
    if (type === ChatTypeEnum.Channel && membership.isMember) void this.getCollaboards();
    else this.back();
  }

  protected back(): void {
    this.sidebar.setSidebar(ChatSidebarType.ChatInfo);
  }

  protected close(): void {
    this.sidebar.setSidebar(null);
    this.channels.closeCollaboard();
  }

  protected getCollaboards(): Promise<void> {
    this.request?.unsubscribe();
    this.state.set('loading');
    const request = this.channels.listCollaboards(this.chat().id).subscribe((links) => {
      this.state.set(links instanceof ApiError ? 'failed' : 'loaded');
      if (links instanceof ApiError) {
        console.error('[Error] ChatCollaboardComponent.getCollaboards failed to get collaboards', links);
        return;
      }
      this.links.set(links);
      // The open board shows its name, too.
      const board = links.find(({ id }) => id === this.currentOpenCollaboard()?.id);
      if (board) this.channels.openCollaboard(board);
    });
    this.request = request;
    return new Promise((resolve) => request.add(resolve));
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
  protected openNameDialog(board?: CollaboardLink): void {
    if (!board && this.limitReached())
      return this.showToast(DialogMessageKind.error, `${TEXTS}.overview.limitReached`);
    const mode = board ? 'editModal' : 'createModal';
    const link = {
      label: `${TEXTS}.createModal.content.inputLabel.url`,
      fault: (address: string) => {
        if (!webAddress(address)) return `${TEXTS}.createModal.invalidLink`;
        return linkIsValid(address) ? '' : `${TEXTS}.createModal.otherSite`;
      },
    };
    void this.dialogs.open(async () => NameDialogComponent, {
      request: {
        header: `${TEXTS}.${mode}.header`,
        nameLabel: `${TEXTS}.${mode}.content.inputLabel.name`,
        confirm: `${TEXTS}.${mode}.footer.confirmButton`,
        failure: () => {
          if (board) return `${TEXTS}.gdms.${this.find(board.id) ? 'editCollaboard.failed' : 'gone'}`;
          return `${TEXTS}.${this.limitReached() ? 'overview.limitReached' : 'gdms.createCollaboard.failed'}`;
        },
        name: board?.name ?? '',
        isUnchanged: (name) => name.trim() === board?.name,
        link: board ? undefined : link,
        save: (name, address) =>
          board ? this.editCollaboard(board, name) : this.createCollaboard(address, name),
      },
    });
  }

  protected openDeleteDialog({ id, name }: CollaboardLink): void {
    void this.dialogs.confirm({
      title: `${TEXTS}.deleteModal.header`,
      message: `${TEXTS}.deleteModal.content`,
      parameters: { name },
      confirm: `${TEXTS}.deleteModal.deleteButton`,
      cancel: `${TEXTS}.deleteModal.cancelButton`,
      danger: true,
      action: () => this.deleteCollaboard(id),
      failure: `${TEXTS}.gdms.deleteCollaboard.failed`,
    });
  }

  private createCollaboard(address: string, name: string): Promise<true | ApiError> {
    const known = new Set(this.links().map(({ id }) => id));
    return this.change(
      'createCollaboard failed to create collaboard',
      this.channels.createCollaboard(this.chat().id, address, name),
      () => this.links().some((link) => !known.has(link.id) && link.name === name),
      `${TEXTS}.gdms.createCollaboard`,
    );
  }

  private editCollaboard({ id }: CollaboardLink, name: string): Promise<true | ApiError> {
    return this.change(
      'editCollaboard failed to edit collaboard',
      this.channels.editCollaboard(id, name),
      () => this.find(id)?.name === name,
      `${TEXTS}.gdms.editCollaboard`,
    );
  }

  private deleteCollaboard(id: number): Promise<true | ApiError> {
    return this.change(
      'deleteCollaboard failed to delete collaboard',
      this.channels.deleteCollaboard(id),
      () => !this.find(id),
      `${TEXTS}.gdms.deleteCollaboard`,
    );
  }

  /** A change may have been made although its answer was lost, or by somebody else before. The list tells. */
  private async change(
    failure: string,
    answer$: Observable<unknown>,
    isDone: () => boolean,
    done: string,
  ): Promise<true | ApiError> {
    const answer = await firstValueFrom(answer$);
    if (answer instanceof ApiError) console.error(`[ERROR] ChatCollaboardComponent.${failure}`, answer);
    const listing = this.getCollaboards();
    if (answer instanceof ApiError) {
      await listing;
      if (!isDone()) return answer;
    }
    this.showToast(DialogMessageKind.success, done);
    return true;
  }

  private find(linkId: number): CollaboardLink | undefined {
    return this.links().find(({ id }) => id === linkId);
  }

  private showToast(kind: DialogMessageKind, text: string): void {
    this.messages.showToastWithHtml(kind, text).subscribe();
  }
}
