import { Injectable, inject, signal } from '@angular/core';
import { BroadcastsService } from '@api/broadcasts/broadcasts.service';
import { ParserService } from '@chats/entries/parser';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { Message } from '@core/models/chats/message';
import { FileEncryptionMethod } from '@core/models/files/cloud-file';
import { ApiError } from '@core/request/api-error';
import { ChatService } from '@messaging/chats/chat.service';
import { MessageAttachmentsService } from '@messaging/sending/message-attachments.service';
import { Subject, firstValueFrom, timer, take, type Subscription } from 'rxjs';

const PAUSE_SECONDS = 5;

export interface Outgoing {
  listId: number;
  message: Message;
}

/** Sends broadcasts, and keeps what is not out yet with its list, whichever list or page the user turns to. */
@Injectable({ providedIn: 'root' })
export class BroadcastOutboxService {
  private readonly api = inject(BroadcastsService);
  private readonly attachments = inject(MessageAttachmentsService);
  private readonly chats = inject(ChatService);
  private readonly parser = inject(ParserService);
  private readonly messages = inject(GlobalDialogMessageService);

  /** What was typed and not sent, by list id. */
  readonly drafts = new Map<number, string>();
  /** The server's copy of each message that got out. */
  readonly sent$ = new Subject<Outgoing>();
  /** Until a text may be sent again, to any list. */
  readonly secondsRemaining = signal(0);
  private readonly outgoing = signal<readonly Outgoing[]>([]);
  private countdown?: Subscription;
  private lastId = 0;

  /** Those on their way and those that failed, in the order of their writing. */
  pendingFor(listId: number): Message[] {
    return this.outgoing().flatMap((entry) => (entry.listId === listId ? entry.message : []));
  }

  async sendText(listId: number, text: string): Promise<void> {
    const message = this.hold(listId, this.chats.createMessage(text));
    if (await this.parser.isMessageMarkdownStyled(text)) message.setMetainfo(true);
    await this.transmit(listId, message);
  }

  async send(listId: number, message: Message): Promise<void> {
    await this.transmit(listId, this.hold(listId, message));
  }

  async resend(listId: number, message: Message): Promise<void> {
    const latest = this.pendingFor(listId).find(({ localId }) => localId === message.localId);
    if (latest?.sendingError) await this.transmit(listId, latest);
  }

  discard({ localId }: Message): void {
    this.outgoing.update((all) => all.filter(({ message }) => message.localId !== localId));
  }

  private hold(listId: number, message: Message): Message {
    Object.assign(message, { localId: `broadcast-${++this.lastId}`, broadcast: true, location: null });
    this.outgoing.update((all) => [...all, { listId, message }]);
    return message;
  }

  private async transmit(listId: number, message: Message): Promise<void> {
    this.show(listId, message, false);
    const fileIds = await this.upload(message);
    const stored = fileIds
      ? await firstValueFrom(this.api.send(listId, message.text, fileIds, message.metaInfo))
      : null;
    if (stored === null || stored instanceof ApiError) {
      this.show(listId, message, true);
      // The failed bubble may be out of sight by now.
      if (!message.files[0]?.uploadCanceled)
        this.messages
          .showToastWithHtml(DialogMessageKind.error, 'dashboard.broadcasts.sendFailed')
          .subscribe();
      return;
    }
    stored.localId = message.localId;
    this.discard(message);
    this.sent$.next({ listId, message: stored });
    this.startCountdown();
  }

  /** Null when the file did not reach the user's own storage. */
  private async upload({ files: [file] }: Message): Promise<number[] | null> {
    if (!file) return [];
    file.uploadCanceled = false;
    const stored = await this.attachments.uploadFile(file, null, FileEncryptionMethod.None).catch(() => null);
    return stored && [stored.id];
  }

  private show(listId: number, message: Message, sendingError: boolean): void {
    const changed = { listId, message: Object.assign(new Message(), message, { sendingError }) };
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
