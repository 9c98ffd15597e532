/*
 * Turns server records into `Message` objects and decrypts them, either with the chat's key or,
 * for payloads in device-encrypted chats, through Megolm. `createAll` looks up each record in
 * `builds`, reads and decrypts the new ones as one batch, and returns the results in the order of
 * the records. Failures are logged and leave a message closed instead of failing the page. Megolm
 * messages that could not be opened wait in `failedToDecrypt` until their clear text arrives, and
 * a decrypted copy then goes out on `messageDecrypted$`.
 */
import type { MessageJson } from '@base/protocol/messages';
import { Injectable, inject } from '@angular/core';
import { MessageFactory } from '@api/messages/message-factory';
import { Chat } from '@core/models/chats/chat';
import { customHtmlFormat } from '@core/models/keys/room-keys';
import { FileFactoryService } from '@core/models/files/file-factory.service';
import { Message } from '@core/models/chats/message';
import type { Loose } from '@core/models/reading';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptionService } from '@crypto/encryption.service';
import { Observable, Subject, defer, map } from 'rxjs';
import { type LateClearText, type MegolmClearText, MegolmDecryption } from './megolm-decryption';
import { PeopleService } from '../chats/people.service';
import { verificationOf } from '../sending/message-verification';

const fileMessageTypes: readonly string[] = ['m.file', 'm.image', 'm.video', 'm.audio'];

interface Build {
  /** The chat and key it was made with; another key may open what this one could not. */
  readWith: string;
  /**
   * Shared by all who ask for the record, so they receive the same `Message` object and see each
   * other's changes to it.
   */
  message: Promise<Message | null>;
}

@Injectable({ providedIn: 'root' })
export class MessageFactoryService extends MessageFactory {
  private readonly session = inject(TolvarinService);
  private readonly encryption = inject(EncryptionService);
  private readonly fileFactory = inject(FileFactoryService);
  private readonly megolm = inject(MegolmDecryption);
  private readonly people = inject(PeopleService);

  override readonly messageDecrypted$ = new Subject<Message>();
  /** By Megolm session, then by message id. */
  private readonly failedToDecrypt = new Map<string, Map<number, Message>>();
  /**
   * Keyed by the record object itself, not by message id: an equal copy is built anew, and an
   * entry can go once its record is no longer referenced.
   */
  private readonly builds = new WeakMap<object, Build>();

  constructor() {
    super();
    // Subscribed from the start, since a plain subject does not repeat what it emitted before.
    this.megolm.pendingEventDecrypted$.subscribe((late) => void this.onPendingMegolmEventDecrypted(late));
  }

  create(record: Loose<MessageJson>, chat?: Chat | null): Observable<Message | null> {
    return this.createAll([record], chat).pipe(map(([message]) => message));
  }

  /**
   * `defer` puts the work off until someone subscribes, and each subscription checks the cache
   * again with the chat's key as it is then.
   */
  createAll(records: readonly Loose<MessageJson>[], chat?: Chat | null): Observable<(Message | null)[]> {
    return defer(() => Promise.all(this.buildOnce(records, chat)));
  }

  /** One event of the push connection reaches several listeners; they share one build and one decryption. */
  private buildOnce(records: readonly Loose<MessageJson>[], chat?: Chat | null): Promise<Message | null>[] {
    // Missing parts become empty strings: no chat before initialisation gives ',,,false'. A new
    // key or a finished initialisation changes the string, so the record is built again.
    const readWith = [chat?.type, chat?.id, chat?.key, this.encryption.initialized].join();
    const fresh = records.filter(
      (record) => record?.sender && this.builds.get(record)?.readWith !== readWith,
    );
    const batch = this.build(fresh, chat);
    // Stored before anything is awaited, so that a second listener in the same tick finds the
    // running build.
    fresh.forEach((record, at) =>
      this.builds.set(record, { readWith, message: batch.then((messages) => messages[at]) }),
    );
    return records.map((record) => {
      if (record?.sender) return this.builds.get(record)!.message;
      console.error(
        '[ERROR] MessageFactoryService.create Something went wrong while parsing a message. No defined sender or message given.',
      );
      return Promise.resolve(null);
    });
  }

  private async build(records: readonly Loose<MessageJson>[], chat?: Chat | null): Promise<Message[]> {
    const messages = records.map((record) => this.read(record));
    // In a device-encrypted chat, messages without a parsed payload still take the way of the chat
    // key.
    const withMegolm = chat?.isDeviceEncrypted ? messages.filter(({ parsedPayload }) => parsedPayload) : [];
    const others = messages.filter((message) => !withMegolm.includes(message));
    // Each part catches its own failure. Without that, one broken Megolm message would reject the
    // batch for all its records.
    await Promise.all([
      this.openWithChatKey(others, chat).catch(logFailure),
      ...withMegolm.map((message) => this.openWithMegolm(message, chat!).catch(logFailure)),
    ]);
    return messages;
  }

  /**
   * When reading fails, the message is returned as far as it was filled, which keeps the batch
   * aligned with its records.
   */
  private read(record: Loose<MessageJson>): Message {
    const message = new Message();
    try {
      message.deserialize(record);
      message.ownMessage = message.sender.id === this.session.userInfo?.id;
      message.files = message.files.map((file) => this.fileFactory.create(file));
    } catch (error) {
      logFailure(error);
    }
    return message;
  }

  private async openWithMegolm(message: Message, chat: Chat): Promise<void> {
    message.files = []; // the true ones are named inside the encrypted content
    const content = message.parsedPayload;
    const event = {
      message_id: message.id,
      room_id: chat.mxRoomId,
      content,
      // As the server knows them; the payload says whatever its writer likes.
      sender: message.sender.mxId,
      sender_id: message.sender.id,
      type: 'm.room.message',
    } as const;
    // An error is treated like a missing key: the message is parked and can still be opened by a
    // later notice.
    const decrypted = await this.megolm.decryptEvent(event).catch((error: unknown) => {
      console.error(
        '[ERROR] MessageFactoryService.create an error occured while trying to decrypt megolm event, see error',
        error,
      );
      return null;
    });
    if (decrypted) await this.mergeMxDecEventAndMsg(decrypted, message);
    else this.park(message, content.session_id);
    message.decrypted = decrypted !== null;
    // Comes after the merge, unlike with the chat key, because the file's `mxcUri` is only known
    // from the decrypted content.
    message.verification ||= await verificationOf(message, this.session.deviceId, message.files[0]?.mxcUri);
  }

  /** Decrypts a page in one go: its chat's key is unwrapped and imported once. */
  private async openWithChatKey(messages: readonly Message[], chat?: Chat | null): Promise<void> {
    await Promise.all(
      messages.map(async (message) => {
        // Only the text decides here; an encrypted location has its own `decrypted` mark, set
        // further down.
        message.decrypted = !message.encrypted || message.deleted || !message.text;
        // Before the decryption: the hash covers the text as it was received.
        message.verification ||= await verificationOf(message, this.session.deviceId, message.files[0]?.id);
      }),
    );
    // Takes in messages without text if their location is encrypted.
    const closed = messages.filter(
      ({ encrypted, text, location }) => (encrypted && text) || location?.encrypted,
    );
    // Without a key or before initialisation, messages stay as received. The changed `readWith`
    // lets a later call try again.
    if (!closed.length || !chat?.key || !this.encryption.initialized) return;
    const contents = await this.encryption.decryptMessages(
      closed,
      await this.encryption.decryptSecret(chat.key),
    );
    // Results belong to messages by position; an empty result leaves its message closed without
    // touching the others.
    closed.forEach((message, at) => {
      const content = contents[at];
      if (!content) return;
      message.text = content.text ?? '';
      message.decrypted = true;
      const { latitude, longitude } = content;
      // Both or neither: a single opened coordinate would be mixed with the ciphertext of the
      // other.
      if (message.location && latitude && longitude)
        Object.assign(message.location, { latitude, longitude, decrypted: true });
    });
  }

  private async mergeMxDecEventAndMsg({ clearEvent }: MegolmClearText, message: Message): Promise<void> {
    const content = clearEvent?.content;
    if (!content) return;
    message.text = typeof content.body === 'string' ? content.body : '';
    if (content.format === customHtmlFormat && content.formatted_body) message.setMetainfo(true);
    // The text is already set at this point, so an event with an unsupported file still shows its
    // body.
    if (!fileMessageTypes.includes(content.msgtype) || content.file?.v !== 'v2') return;
    const file = await this.fileFactory.createFileFromMxMsg(content);
    if (!file) return;
    message.files = [file];
    // A body that merely repeats the file name is no caption: 'plan.pdf' with the file 'plan.pdf'
    // leaves the text empty.
    if (message.text === file.name) message.text = '';
  }

  /**
   * Parking the same id again replaces the earlier object, so one late key publishes one message
   * even after several builds.
   */
  private park(message: Message, sessionId: string): void {
    const waiting = this.failedToDecrypt.get(sessionId) ?? new Map<number, Message>();
    this.failedToDecrypt.set(sessionId, waiting.set(message.id, message));
  }

  private async onPendingMegolmEventDecrypted({
    messageId,
    sessionId,
    decrypted,
  }: LateClearText): Promise<void> {
    const waiting = this.failedToDecrypt.get(sessionId);
    const closed = messageId && waiting?.get(messageId);
    if (!waiting || !closed) return;
    // Must happen before the first await; otherwise a repeated notice would find the message again
    // and publish it twice.
    waiting.delete(closed.id);
    if (!waiting.size) this.failedToDecrypt.delete(sessionId);
    // Its sender may have another name by now.
    const sender = this.people.latest(closed.sender);
    // A new object, because the closed one has already been handed out and is still held in
    // `builds`.
    const message = Object.assign(new Message(), closed, { sender });
    await this.mergeMxDecEventAndMsg(decrypted, message);
    message.decrypted = true;
    this.messageDecrypted$.next(message);
  }
}

const logFailure = (error: unknown): void =>
  console.error('[ERROR] MessageFactoryService.create failed to create message', error);
