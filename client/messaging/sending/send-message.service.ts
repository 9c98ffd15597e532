import { Injectable, inject } from '@angular/core';
import { LinkService } from '@api/messages/link.service';
import { MessageService } from '@api/messages/message.service';
import { CryptoConstants } from '@base/crypto/constants';
import { DataEncoding } from '@base/crypto/enums';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { findLinks } from '@base/text/linkify';
import type { Chat } from '@core/models/chats/chat';
import { type CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import type { Company } from '@core/models/company/company';
import { LinkPreview, type Message } from '@core/models/chats/message';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany, selectCompanies } from '@core/store/companies';
import type { MessageContent } from '@crypto/encryption-records';
import { EncryptionService } from '@crypto/encryption.service';
import { Store } from '@ngrx/store';
import { type Observable, catchError, filter, firstValueFrom, forkJoin, map, of } from 'rxjs';
import { withAccessKey } from '../chats/chat-changes';
import { ChatService } from '../chats/chat.service';
import { ChatUpgradesService } from '../chats/chat-upgrades.service';
import { fileContent, textContent } from '../receiving/megolm-content';
import { MegolmEncryption } from './megolm-encryption';
import { MessageAttachmentsService } from './message-attachments.service';
import type { MessageQueueItem } from './message-queue-item';
import { ReadableFiles } from './readable-files';
import { verificationOf } from './message-verification';
import { KeyMissing, NotSendable } from './not-sendable';

type Queued = Pick<MessageQueueItem, 'queuedAt' | 'companyId'>;

/** Turns a written message into a stored one. Called by the queue only; screens add to the queue. */
@Injectable({ providedIn: 'root' })
export class SendMessageService {
  private readonly store = inject(Store);
  private readonly session = inject(TolvarinService);
  private readonly encryption = inject(EncryptionService);
  private readonly megolm = inject(MegolmEncryption);
  private readonly messages = inject(MessageService);
  private readonly links = inject(LinkService);
  private readonly chats = inject(ChatService);
  private readonly upgrades = inject(ChatUpgradesService);
  private readonly attachments = inject(MessageAttachmentsService);
  private readonly readableFiles = inject(ReadableFiles);
  private readonly companies = this.store.selectSignal(selectCompanies);

  /** The stored message; null when it is worth another try. Rejects with `NotSendable` when none can help. */
  async send(
    message: Message,
    queued: Queued = { queuedAt: performance.now(), companyId: null },
  ): Promise<Message | null> {
    const given = message.chat!;
    const find = () => this.chats.findChat(given.id, given.type);
    if (!(await this.upgrades.upgradeBeforeSending(find() ?? given))) return null;
    // The message may have waited while the chat got another key. What was written to an encrypted chat stays secret.
    const latest = find();
    const chat = latest && (latest.encrypted || !given.encrypted) ? latest : given;
    const sent = await (chat.isDeviceEncrypted
      ? this.sendMegolmMessage(message, chat)
      : this.sendNormalMessage(message, chat, queued));
    // The chat got its key meanwhile.
    if (!sent && !chat.encrypted && find()?.encrypted) return this.send(message, queued);
    return sent && asWritten(sent, message, chat);
  }

  /** What the server finds behind the links of a text, one result a link; nothing when the user wants no previews. */
  findUrls(text: string): Observable<(LinkPreview | null | ApiError)[]> {
    if (!this.session.userInfo?.settings?.link_preview) return of([]);
    const lookups = findLinks(text)
      .filter(({ schema }) => schema !== 'smb:')
      .map(({ url }) => this.links.crawl(url));
    return lookups.length ? forkJoin(lookups) : of([]);
  }

  /** Differs with every call. */
  getVerification(message: Message, fileReference?: number): Promise<string> {
    const salt = SubtleCryptoWrapper.getRandomBytes(32, DataEncoding.HEX);
    return verificationOf(message, this.session.deviceId, fileReference, `${Date.now()}${salt}`);
  }

  private async sendNormalMessage(message: Message, known: Chat, queued: Queued): Promise<Message | null> {
    const { files, verification, type, replyTo, isForwarded, metaInfo } = message;
    if (!message.text && !message.location && !files.length)
      throw new NotSendable('There is nothing left to send.');
    const chat = known.encrypted ? await withAccessKey(known, this.encryption) : known;
    if (chat.encrypted && !chat.accessKey) throw new KeyMissing();
    message.iv = SubtleCryptoWrapper.getRandomBytes(CryptoConstants.IV_LENGTH_BY, DataEncoding.HEX);
    const content = await this.contentFor(message, chat, queued);
    if (!content) return null;
    const file = files.length ? await this.storedFile(message, chat, queued) : undefined;
    if (file === null) return null;
    if (!chat.encrypted && this.chats.findChat(chat.id, chat.type)?.encrypted) return null;
    if (file) files[0].id = file.id;

    const sent = await firstValueFrom(
      this.messages.send({
        target: chat.type,
        chatId: chat.id,
        text: content.text,
        files: file ? [file.id] : [],
        links: await this.linksOf(message),
        longitude: content.longitude,
        latitude: content.latitude,
        encrypted: chat.encrypted,
        iv: message.iv,
        verification,
        type,
        replyTo: replyTo?.messageId,
        isForwarded,
        metaInfo,
      }),
    );
    const stored = storedMessage(sent);
    if (!chat.encrypted && sent instanceof ApiError && !sent.isUnanswered) {
      // The server takes nothing readable into an encrypted chat, and this device may not have heard that it is one.
      await this.chats.refresh(chat);
      if (files[0]?.nativeFileObject) files[0].id = 0; // it is in no message
    }
    return stored;
  }

  private async sendMegolmMessage(message: Message, chat: Chat): Promise<Message | null> {
    const { files, text, verification, type, replyTo, isForwarded, metaInfo } = message;
    const refuse = (reason: string) =>
      new NotSendable(`[ERROR] SendMessageService.sendMegolmMessage attempted to send megolm ${reason}`);
    if (files.length && text) throw refuse('encrypted message with text and files.');
    if (files.length > 1) throw refuse('encrypted with multiple files.');

    let content = textContent(text);
    if (files.length) {
      const stored = await this.attachments.uploadFile(message, chat, FileEncryptionMethod.Megolm);
      if (!stored) return null;
      files[0].id = stored.id;
      content = await fileContent(stored);
    }
    const payload = await this.megolm.megolmEncryptMessage(chat, 'm.room.message', content);
    const about = { verification, type, replyTo: replyTo?.messageId, isForwarded, metaInfo };
    return storedMessage(await firstValueFrom(this.messages.sendMegolm({ chat, payload, ...about })));
  }

  /** Text and position as they travel. Null when they cannot be encrypted: an encrypted chat never gets them in the clear. */
  private async contentFor(message: Message, chat: Chat, queued: Queued): Promise<MessageContent | null> {
    const { text, location } = message;
    if (!chat.encrypted)
      return { text, longitude: location?.longitude ?? null, latitude: location?.latitude ?? null };
    const encryptsLocation = !!location && (await this.companyOf(chat, queued)).encryptsFiles;
    const content = await this.encryption.encryptMessage(
      message,
      await chat.getAccessCryptoKey(),
      encryptsLocation,
    );
    return content && { ...content, text: text ? content.text : '' };
  }

  private async storedFile(message: Message, chat: Chat, queued: Queued): Promise<CloudFile | null> {
    const [file] = message.files;
    if (!file.nativeFileObject) {
      if (!file.id) throw new NotSendable('The file is neither stored nor at hand.');
      return !chat.encrypted || (await this.attachments.shareKey(file, chat)) ? file : null;
    }
    if (!chat.encrypted) return this.attachments.uploadFile(message, chat, FileEncryptionMethod.None);
    const { id, encryptsFiles } = await this.companyOf(chat, queued);
    const isEncrypted = !!chat.accessKey && encryptsFiles;
    if (!isEncrypted && !(await this.readableFiles.mayBeSent(id, queued.queuedAt)))
      throw new NotSendable('The user keeps a file back that would not be encrypted.');
    const method = isEncrypted ? FileEncryptionMethod.Old : FileEncryptionMethod.None;
    return this.attachments.uploadFile(message, chat, method);
  }

  /**
   * The organisation that says whether files and positions are encrypted: the channel's, and for a conversation the one
   * in which the user wrote. They may have turned to another since. The records may still be on their way.
   */
  private async companyOf({ companyId }: Chat, queued: Queued): Promise<Company> {
    const active$ = this.store.select(selectActiveCompany).pipe(filter((company) => company !== null));
    const active = await firstValueFrom(active$);
    const known = (wanted: number | null) => this.companies().find(({ id }) => id === wanted);
    return known(companyId) ?? known(queued.companyId) ?? active;
  }

  private linksOf({ text, hideLinks }: Message): Promise<string[]> {
    if (hideLinks || !text) return Promise.resolve([]);
    const previews$ = this.findUrls(text).pipe(
      map((found) => found.filter((preview) => preview instanceof LinkPreview)),
      map((previews) => previews.map(({ requestedUrl }) => requestedUrl)),
      catchError(() => of([])),
    );
    return firstValueFrom(previews$, { defaultValue: [] });
  }
}

/** Null when another try may bring it to the server. */
function storedMessage(sent: Message | ApiError): Message | null {
  if (!(sent instanceof ApiError)) return sent;
  if (sent.shortMessage === 'no_permission') throw new NotSendable('The user may not write there.');
  return null;
}

/** The server's message with what only its sender can read without opening it. */
function asWritten(sent: Message, { text, location, localId }: Message, chat: Chat): Message {
  if (sent.location && location) {
    const { longitude, latitude } = location;
    Object.assign(sent.location, { longitude, latitude, decrypted: true });
  }
  return Object.assign(sent, { text, localId, chat, decrypted: true, index: -1, sendingError: false });
}
