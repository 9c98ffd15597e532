import { Injectable, inject, signal } from '@angular/core';
import { BroadcastsService } from '@api/broadcasts/broadcasts.service';
import { askToStay } from '@base/leave-page';
import { ParserService } from '@chats/entries/parser';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { Message } from '@core/models/chats/message';
import { FileEncryptionMethod } from '@core/models/files/cloud-file';
import { ApiError } from '@core/request/api-error';
import { PersistedCollection } from '@core/storage/persisted-collection';
import { StorageKey } from '@core/storage/storage-keys';
import { OutgoingMessageService } from '@messaging/sending/outgoing-message.service';
import { MessageAttachmentsService } from '@messaging/sending/message-attachments.service';
import { UnsentMessagesService } from '@messaging/sending/unsent-messages.service';
import { Subject, firstValueFrom, timer, take, type Subscription } from 'rxjs';

const PAUSE_SECONDS = 5;
/** How far back a message is looked for whose answer got lost. */
const RECENT_MESSAGES = 50;

export interface Outgoing {
  listId: number;
  message: Message;
}

interface Pending extends Outgoing {
  /** The list's newest message when this one was written, if that was known: the server's copy has a higher id. */
  newestId?: number;
  isResent?: boolean;
}

/** Sends broadcasts, and keeps what is not out yet with its list, whichever list or page the user turns to. */
@Injectable({ providedIn: 'root' })
export class BroadcastOutboxService {
  private readonly api = inject(BroadcastsService);
  private readonly attachments = inject(MessageAttachmentsService);
  private readonly outgoingMessages = inject(OutgoingMessageService);
  private readonly parser = inject(ParserService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly unsent = inject(UnsentMessagesService);

  /** The server's copy of each message that got out. */
  readonly sent$ = new Subject<Outgoing>();
  /** Until a text may be sent again, to any list. */
  readonly secondsRemaining = signal(0);
  private readonly drafts = new PersistedCollection(StorageKey.BroadcastDrafts);
  private readonly outgoing = signal<readonly Pending[]>(
    this.unsent.broadcasts().map((entry) => {
      entry.message.broadcast = true;
      return entry;
    }),
  );
  /** The lists that something is being sent to. */
  private readonly busy = new Set<number>();
  private countdown?: Subscription;

  constructor() {
    addEventListener('beforeunload', (event) => {
      if (this.holdsFiles()) askToStay(event);
    });
  }

  /** What was typed and not sent. */
  draftFor(listId: number): string {
    return this.drafts.get(`${listId}`) ?? '';
  }

  setDraft(listId: number, text: string): void {
    if (text) void this.drafts.set(`${listId}`, text);
    else this.drafts.delete(`${listId}`);
  }

  /** Those on their way and those that failed, in the order of their writing. */
  pendingFor(listId: number): Message[] {
    return this.outgoing().flatMap((entry) => (entry.listId === listId ? entry.message : []));
  }

  async sendText(listId: number, text: string, newestId?: number): Promise<void> {
    await this.send(listId, this.outgoingMessages.createMessage(text), newestId);
  }

  async send(listId: number, message: Message, newestId?: number): Promise<void> {
    Object.assign(message, { localId: crypto.randomUUID(), broadcast: true, location: null });
    const entry = { listId, message, newestId };
    this.keep(entry);
    this.outgoing.update((all) => [...all, entry]);
    await this.sendWaiting(listId);
  }

  async resend({ localId }: Message): Promise<void> {
    const entry = this.outgoing().find(({ message }) => message.localId === localId);
    // After a reload, only the name is left of a file that was not sent.
    if (!entry?.message.sendingError || (!entry.message.text && !entry.message.files.length)) return;
    this.show({ ...entry, isResent: true }, false);
    await this.sendWaiting(entry.listId);
  }

  discard(message: Message): void {
    const { localId } = message;
    this.unsent.forget(message);
    this.outgoing.update((all) => all.filter(({ message }) => message.localId !== localId));
  }

  /** Whether files are on their way, which are too large to be kept for the next start. */
  private holdsFiles(): boolean {
    return this.outgoing().some(
      ({ message: { sendingError, files } }) =>
        !sendingError && files.some(({ nativeFileObject }) => nativeFileObject),
    );
  }

  private keep({ listId, message, newestId }: Pending): void {
    this.unsent.keep(message, { type: 'broadcast', id: listId }, newestId);
  }

  /** One after another, so that the recipients get them in the order of their writing. */
  private async sendWaiting(listId: number): Promise<void> {
    if (this.busy.has(listId)) return;
    this.busy.add(listId);
    const next = () =>
      this.outgoing().find((entry) => entry.listId === listId && !entry.message.sendingError);
    try {
      for (let entry = next(); entry; entry = next()) await this.transmit(entry);
    } finally {
      this.busy.delete(listId);
    }
  }

  private async transmit(entry: Pending): Promise<void> {
    const { listId, message } = entry;
    if (!message.metaInfo && (await this.parser.isMessageMarkdownStyled(message.text))) {
      message.setMetainfo(true);
      this.keep(entry);
      this.show(entry, false);
    }
    const [file] = message.files;
    const fileIds = await this.upload(message);
    const stored = fileIds
      ? ((await this.findDelivered(entry, fileIds)) ??
        (await firstValueFrom(this.api.send(listId, message.text, fileIds, message.metaInfo))))
      : null;
    if (stored === null || stored instanceof ApiError) {
      this.show(entry, true);
      // The failed bubble may be out of sight by now.
      if (file?.uploadCanceled) return;
      const isLost = !!file && !message.files.length;
      const isGone = stored?.shortMessage === 'no_permission';
      const failure = isGone ? 'sharedEdits.gone' : 'dashboard.broadcasts.sendFailed';
      const text = isLost ? 'dashboard.chats.chat.lostFile' : failure;
      this.messages.showToastWithHtml(DialogMessageKind.error, text, { file: file?.name }).subscribe();
      return;
    }
    stored.localId = message.localId;
    this.discard(message);
    this.sent$.next({ listId, message: stored });
    this.startCountdown();
  }

  /** A failed attempt may have lost only its answer, and the server would deliver a second one too. */
  private async findDelivered(
    { listId, message, newestId, isResent }: Pending,
    fileIds: readonly number[],
  ): Promise<Message | ApiError | undefined> {
    if (!isResent || newestId === undefined) return undefined;
    const recent = await firstValueFrom(this.api.content(listId, { limit: RECENT_MESSAGES, offset: 0 }));
    if (recent instanceof ApiError) return recent;
    return recent
      .reverse()
      .find(
        ({ id, text, files }) => id > newestId && text === message.text && files.at(0)?.id === fileIds.at(0),
      );
  }

  /** Null when the file did not reach the user's own storage. */
  private async upload(message: Message): Promise<number[] | null> {
    const [file] = message.files;
    if (!file) return [];
    file.uploadCanceled = false;
    const stored = await this.attachments
      .uploadFile(message, null, FileEncryptionMethod.None)
      .catch(() => null);
    return stored && [stored.id];
  }

  private show({ message, ...rest }: Pending, sendingError: boolean): void {
    const changed = { ...rest, message: Object.assign(new Message(), message, { sendingError }) };
    this.outgoing.update((all) =>
      all.map((entry) => (entry.message.localId === message.localId ? changed : entry)),
    );
  }

  private startCountdown(): void {
    this.countdown?.unsubscribe();
    this.secondsRemaining.set(PAUSE_SECONDS);
    this.countdown = timer(1000, 1000)
      .pipe(take(PAUSE_SECONDS))
      .subscribe(() => this.secondsRemaining.update((seconds) => seconds - 1));
  }
}
