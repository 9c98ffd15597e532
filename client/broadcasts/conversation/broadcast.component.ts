/*
 * Runs the conversation with one broadcast list. Stored messages come page by page through
 * loadContent into a MessageHistory, and messages still on their way out come from the outbox; the
 * template gets both as one array. A finished send moves over through sent$, and a debounced
 * reread of the first page brings in what was written elsewhere. Text and uploads leave through
 * the outbox together with the id of the newest loaded message. The constructor sets up these
 * flows, and their subscriptions end with the component.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  computed,
  effect,
  inject,
  input,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute, Router } from '@angular/router';
import type { BroadcastList } from '@api/broadcasts/broadcast-list';
import { BroadcastsService } from '@api/broadcasts/broadcasts.service';
import type { MessagePaging } from '@api/messages/message.service';
import type { Page } from '@api/page';
import { ChatInputComponent } from '@chats/entries/composer';
import {
  ChatScrollerComponent,
  MessageChangesService,
  MessageHistory,
  MessageSelectionService,
} from '@chats/entries/message-list';
import type { Message } from '@core/models/chats/message';
import type { CloudFile } from '@core/models/files/cloud-file';
import { FileFactoryService } from '@core/models/files/file-factory.service';
import { flag } from '@core/models/reading';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { FileViewService } from '@files/entries/file-view';
import { PendingUploadsService } from '@files/entries/pending-uploads';
import { type RecordingTarget, targetKey } from '@files/entries/screen-recorder';
import { ChatUploadComponent } from '@files/entries/upload-dialog';
import { IconComponent } from '@kit/icon/icon.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { MessageSyncSocketService } from '@messaging/events/message-sync-socket.service';
import { TranslatePipe } from '@ngx-translate/core';
import { debounceTime, filter, firstValueFrom, merge } from 'rxjs';
import { BroadcastService } from '../broadcast.service';
import { BroadcastHeadComponent } from './broadcast-head.component';
import { BroadcastInputComponent } from './broadcast-input.component';
import { BroadcastOutboxService } from './broadcast-outbox.service';

const PAGE_SIZE = 50;
/** A broadcast is as many messages as it has recipients. */
const BROADCAST_ENDS_MS = 500;

/** What the user has sent to one list, and the means to send more. Its host makes a new one for another list. */
@Component({
  selector: 'app-broadcast',
  imports: [
    BroadcastHeadComponent,
    BroadcastInputComponent,
    ChatInputComponent,
    ChatScrollerComponent,
    ChatUploadComponent,
    IconComponent,
    LoadFailedComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './broadcast.component.html',
  styleUrl: './broadcast.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BroadcastComponent {
  readonly broadcast = input.required<BroadcastList>();
  protected readonly outbox = inject(BroadcastOutboxService);
  private readonly viewer = inject(FileViewService);
  private readonly api = inject(BroadcastsService);
  private readonly files = inject(FileFactoryService);
  protected readonly lists = inject(BroadcastService);
  private readonly router = inject(Router);
  private readonly panes = inject(ResponsiveWebAppService);

  /**
   * The list must already be stored: without an id, the content request and the outbox would have
   * nothing to go by.
   */
  protected readonly listId = computed(() => this.broadcast().id!);
  protected readonly history = new MessageHistory((paging) => this.loadContent(paging), undefined, PAGE_SIZE);
  private readonly pending = computed(() => this.outbox.pendingFor(this.listId()));
  /**
   * Pending messages follow the stored ones, so with 50 loaded and 2 being sent the array has 52
   * entries and the unsent ones stand last.
   */
  protected readonly messages = computed(() => [...this.history.messages(), ...this.pending()]);
  /**
   * A failed send stays pending but does not count. With one failed and one running message this
   * is true; with two failed ones it is false, so takeNewest can work again.
   */
  protected readonly isLoading = computed(() => this.pending().some(({ sendingError }) => !sendingError));
  protected readonly isChatUploadModalVisible = signal(false);
  protected readonly insertedFiles = signal<readonly (File | CloudFile)[]>([]);
  protected readonly recordingTarget = computed((): RecordingTarget => {
    const id = this.listId();
    return { type: 'broadcast', id, openUploadDialog: () => void this.returnToRecording(id) };
  });
  /**
   * Undefined while the template shows no scroller, hence the optional calls; the composer below
   * has to be there.
   */
  private readonly scroller = viewChild(ChatScrollerComponent);
  private readonly composer = viewChild.required(BroadcastInputComponent);

  constructor() {
    const { history } = this;
    const uploads = inject(PendingUploadsService);
    // A required input cannot be read in the constructor yet, so opening waits for this effect. It
    // reads listId just to depend on it; untracked keeps signals read while opening from starting
    // it again.
    effect(() => {
      this.listId();
      untracked(() => {
        void history.open();
        if (uploads.reopens(targetKey(this.recordingTarget()))) this.openUpload([]);
      });
    });
    inject(DestroyRef).onDestroy(() => history.close());
    // The outbox also reports sends to other lists, so the id is compared before the message joins
    // this history.
    this.outbox.sent$.pipe(takeUntilDestroyed()).subscribe(({ listId, message }) => {
      if (listId === this.listId()) history.add(this.asOwn(message));
    });
    inject(MessageChangesService)
      .select(null, (id) => history.has(id))
      .pipe(takeUntilDestroyed())
      .subscribe((change) => history.apply(change));
    const { messageSyncSource } = inject(MessageSyncSocketService);
    // Every further event restarts the wait. If 200 sync events follow each other closely, there
    // is one reread, 500 ms after the last. A reconnect takes the same path, as events may have
    // been missed while offline.
    merge(
      messageSyncSource.pipe(filter(({ broadcast }) => flag(broadcast))),
      inject(SocketConnectionService).reconnect$,
    )
      .pipe(debounceTime(BROADCAST_ENDS_MS), takeUntilDestroyed())
      .subscribe(() => void this.takeNewest());
    const selection = inject(MessageSelectionService);
    effect(() => {
      const messages = this.messages();
      untracked(() => selection.updateFrom(messages));
    });
    selection.resendRequests$
      .pipe(takeUntilDestroyed())
      .subscribe((message) => void this.outbox.resend(message));
    selection.broadcastPreviews$.pipe(takeUntilDestroyed()).subscribe((message) => this.openPreview(message));
    // Has to be called from the constructor, because it uses inject, toSignal and effect, which
    // need the injection context.
    this.openUploadByAddress();
  }

  /** The cursor goes where it is after a chat was opened. */
  startWriting(): void {
    this.composer().focusOnDesktop();
  }

  protected openPreview(message: Message): void {
    if (message.id) this.viewer.openViewerForBroadcast(message, this.broadcast());
  }

  protected sendText(text: string): void {
    void this.outbox.sendText(this.listId(), text, this.newestId());
    this.scroller()?.scrollToBottom();
  }

  /** The upload dialog also calls it when it was closed before its captions were ready. */
  protected readonly send = (message: Message): void =>
    void this.outbox.send(this.listId(), message, this.newestId());

  /**
   * Replaces the files of the previous opening even when the array is empty, so old ones do not
   * turn up again.
   */
  protected openUpload(files: readonly (File | CloudFile)[]): void {
    this.insertedFiles.set(files);
    this.isChatUploadModalVisible.set(true);
  }

  /**
   * Scrolls down if something is being sent; after a mere cancel the reading position stays.
   */
  protected closeUpload(): void {
    this.isChatUploadModalVisible.set(false);
    if (this.isLoading()) this.scroller()?.scrollToBottom();
    this.composer().focusWhenShown();
  }

  /**
   * A missing offset means 0, the start of the list's content. A failure is returned as a value,
   * so callers must test for ApiError before they use the items.
   */
  private async loadContent({ limit, offset }: MessagePaging): Promise<Page<Message> | ApiError> {
    const page = await firstValueFrom(this.api.content(this.listId(), { limit, offset: offset ?? 0 }));
    if (page instanceof ApiError) return page;
    return { items: page.map((message) => this.asOwn(message)), received: page.length };
  }

  /** What the user has written to the list on another device. */
  private async takeNewest(): Promise<void> {
    // The id is kept from before the request: if the input has changed by the time the answer
    // comes, the page belongs to the former list and is dropped.
    const list = this.listId();
    const page = await this.loadContent({ limit: PAGE_SIZE, offset: 0 });
    // The answer may hold a message that this device is just sending.
    if (page instanceof ApiError || list !== this.listId() || this.isLoading()) return;
    for (const message of page.items) this.history.add(message);
  }

  /**
   * Three outcomes: the last message's id, say 812, when the newest messages are loaded; 0 when
   * the history has its newest end but no message there with an id; undefined when the newest end
   * is not loaded.
   */
  private newestId(): number | undefined {
    return this.history.hasNewest() ? (this.history.messages().at(-1)?.id ?? 0) : undefined;
  }

  /**
   * Changes the given message itself and returns the same object, with its file records replaced
   * by what the factory makes of them.
   */
  private asOwn(message: Message): Message {
    const files = message.files.map((record) => this.files.create(record));
    return Object.assign(message, { files, ownMessage: true, decrypted: true });
  }

  /** Runs also after this component has gone. */
  private async returnToRecording(listId: number): Promise<void> {
    // Uses services and no view children, which would be gone by then. The list is chosen before
    // navigating, so that the address is read for the right conversation; an unknown id leaves the
    // choice as it is.
    const list = this.lists.broadcasts$.value.find(({ id }) => id === listId);
    if (list) this.lists.setActualBroadcast(list);
    await this.router.navigate(['/broadcasts'], { queryParams: { openFileUpload: true } });
    this.panes.setShowBroadcastsList(false);
  }

  /** In an effect, so that a list that is just being replaced leaves the address to the next one. */
  private openUploadByAddress(): void {
    const query = toSignal(inject(ActivatedRoute).queryParamMap);
    effect(() => {
      if (!query()?.has('openFileUpload')) return;
      untracked(() => {
        // Null with merge takes away just this parameter, and replaceUrl keeps the Back button
        // from opening the dialog again. The effect then reruns and stops at its first line.
        const queryParams = { openFileUpload: null };
        void this.router.navigate([], { queryParams, queryParamsHandling: 'merge', replaceUrl: true });
        this.openUpload([]);
      });
    });
  }
}
