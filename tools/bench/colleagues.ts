/*
 * Lets twelve guest accounts act toward the measured user, the reader, on a running server. The
 * private constructor leaves signIn as the way in; it gathers the reader's key and the guests'
 * sockets before any other method can be called. Each action names a chat, writerIn picks the
 * guest who performs it, and texts pass through encrypt, which caches one key per chat. Messages
 * go out as client calls, except in leave, which puts them straight into the server's state. The
 * sockets stay open until close is called.
 */
import { randomBytes } from 'node:crypto';
import { io, type Socket } from 'socket.io-client';
import { importAES_Key } from '../../client/base/crypto/aes';
import { encryptChatText } from '../../client/base/crypto/chat-keys';
import { RSA_OAEP_PrivateKeyFromJWK } from '../../client/base/crypto/key-formats';
import { decryptRSA_OAEP } from '../../client/base/crypto/rsa';
import { addMessage } from '../../server/chats/messages';
import { demoAccounts } from '../../server/demo/demo';
import { readyKeys } from '../../server/demo/test-keys';
import type { RunningServer } from '../../server/start';
import { chatAt, memberId, membersOf, type ChatPlace } from '../../server/chats/tables';
import { randomToken } from '../../server/people/create';
import { Client } from '../../server/testing';
import { median } from './figures';

/**
 * This account is the reader; the guests sign in with the same password.
 */
const { email, password } = demoAccounts[0];
/** How many of the others are there to write. */
const PRESENT = 12;

interface Colleague {
  id: number;
  client: Client;
  socket: Socket;
}

/** The people who write to the measured user. What they write is encrypted as their own clients would do it. */
export class Colleagues {
  /**
   * Promises are kept instead of keys, so that simultaneous writes to one chat share a single
   * unwrapping. A null is kept as well, for a chat without a key.
   */
  private readonly chatKeys = new Map<ChatPlace, Promise<CryptoKey | null>>();

  private constructor(
    private readonly server: RunningServer,
    /** Whom they write to. */
    readonly readerId: number,
    private readonly readerKey: CryptoKey,
    private readonly present: Colleague[],
  ) {}

  static async signIn(server: RunningServer): Promise<Colleagues> {
    const reader = server.state.users.find((user) => user.email === email)!;
    const [{ local }] = await readyKeys([{ id: reader.id, name: 'lene' }]);
    const present = await Promise.all(
      Array.from({ length: PRESENT }, async (_, index): Promise<Colleague> => {
        const client = await Client.signIn(server, `guest${index + 1}@norrvik.example`, password);
        const socket = io(server.url, { transports: ['websocket'] });
        const { socket_id: hidden_id, id } = client.user;
        // The connect event comes again after a reconnection, so the socket then identifies itself
        // anew. signIn does not wait for it.
        socket.on('connect', () =>
          socket.emit('userid', { hidden_id, device_id: client.deviceId, client_key: client.clientKey }),
        );
        return { id, client, socket };
      }),
    );
    return new Colleagues(server, reader.id, await RSA_OAEP_PrivateKeyFromJWK(local.privateEncKey), present);
  }

  /** Chats in which somebody is there who can write. */
  places(): ChatPlace[] {
    // A chat with several guests appears several times here; the Set reduces it to one. The filter
    // then drops chats to which the reader does not belong.
    const places = this.present.flatMap(({ id }) => this.server.state.chatMembersByUser.get(id));
    return [...new Set(places.map(({ chat }) => chat))].filter((place) => this.writerIn(place));
  }

  /** Yields the id of the new message. */
  async write(place: ChatPlace, text: string): Promise<number> {
    // The first half of the place also names the id field: 'channel/5' gives the target 'channel'
    // and a field channel_id with '5'.
    const [target, id] = place.split('/');
    const { text: content, iv, encrypted } = await this.encrypt(place, text);
    const { payload, status } = await this.writerIn(place)!.client.call('/message/send', {
      target,
      [`${target}_id`]: id,
      text: content,
      encrypted,
      ...(iv ? { iv } : {}),
      verification: randomToken(),
      type: 'text',
    });
    // A refused message stops the measurement, since a caller would otherwise wait for something
    // that never arrives.
    if (status.value !== 'OK') throw new Error(`A colleague cannot write in ${place}: ${status.message}`);
    return payload.message.id;
  }

  async like(messageId: number): Promise<void> {
    // The chat comes from the stored message, and writerIn picks the same guest as for writing, so
    // colleagues can like what they wrote themselves.
    const { chat } = this.server.state.messages.get(messageId)!;
    await this.writerIn(chat)!.client.call('/message/like', { message_id: messageId });
  }

  type(place: ChatPlace): void {
    const { client, socket } = this.writerIn(place)!;
    const [type, id] = place.split('/');
    socket.emit('started-typing', client.deviceId, client.clientKey, type, Number(id));
  }

  /** From one bare client to another: the median of several messages in an open channel. */
  async timeToDeliver(): Promise<number> {
    const { state } = this.server;
    const membersIn = (place: ChatPlace) => {
      const members = new Set(membersOf(state, place).map(({ user_id }) => user_id));
      return this.present.filter(({ id }) => members.has(id));
    };
    // Two guests are needed, one to write and another to listen.
    const isOpen = ({ id, encrypted }: { id: number; encrypted: boolean }) =>
      !encrypted && membersIn(`channel/${id}`).length > 1;
    const place: ChatPlace = `channel/${state.channels.find(isOpen)!.id}`;
    const reader = membersIn(place).find((one) => one !== this.writerIn(place))!;
    const durations: number[] = [];
    for (let number = 0; number < 9; number++) {
      // The listener is set before the message is written, because the notification can overtake
      // the answer to the call. Each duration therefore ends with the later of the two.
      const arrived = new Promise((resolve) => reader.socket.once('notification', resolve));
      const start = performance.now();
      await this.write(place, 'measured');
      await arrived;
      durations.push(performance.now() - start);
    }
    return median(durations);
  }

  /** Many messages at once while the reader is away: they only wait for them. */
  async leave(place: ChatPlace, texts: readonly string[]): Promise<void> {
    const { state } = this.server;
    const chat = chatAt(state, place)!;
    const sender = this.writerIn(place)!.id;
    // One text is awaited after the other, so the messages are added in the order of the array.
    for (const text of texts)
      addMessage(state, chat, sender, { ...(await this.encrypt(place, text)), verification: randomToken() });
  }

  close(): void {
    for (const { socket } of this.present) socket.close();
  }

  /**
   * Yields undefined unless the reader is a member too. Otherwise the first guest in sign-in order
   * is taken, so a chat keeps its writer while its members stay the same.
   */
  private writerIn(place: ChatPlace): Colleague | undefined {
    const members = membersOf(this.server.state, place).map(({ user_id }) => user_id);
    return members.includes(this.readerId) ? this.present.find(({ id }) => members.includes(id)) : undefined;
  }

  private async encrypt(place: ChatPlace, text: string) {
    // Nothing is awaited between the check and the set, so two calls cannot both start openKey for
    // a chat.
    if (!this.chatKeys.has(place)) this.chatKeys.set(place, this.openKey(place));
    const key = await this.chatKeys.get(place)!;
    if (!key) return { text, iv: null, encrypted: false };
    // Each message gets its own 16 random bytes, written as 32 hex digits.
    const iv = randomBytes(16).toString('hex');
    return { text: await encryptChatText(text, key, iv), iv, encrypted: true };
  }

  /**
   * Unwraps the copy of the chat key stored with the reader's membership, using the reader's
   * private key, so the guests' own keys are not needed. Without a membership or a stored key it
   * yields null, and encrypt then passes the text on as it is.
   */
  private async openKey(place: ChatPlace): Promise<CryptoKey | null> {
    const wrapped = this.server.state.chatMembers.get(memberId(place, this.readerId))?.key;
    if (!wrapped) return null;
    return importAES_Key(
      await decryptRSA_OAEP(this.readerKey, new Uint8Array(Buffer.from(wrapped, 'base64'))),
    );
  }
}
