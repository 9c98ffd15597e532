/*
 * Fills the state with demo chats: channels and conversations, their members, messages, files,
 * likes and read marks. A chat is first created with its members and, where its messages are to be
 * encrypted, a fresh access key sealed for each of them; its history lines wait in `written`.
 * `writeMessages` then merges the lines of all chats by time, stores them and settles what stays
 * unread, so it must run once, after the last chat has been added. Names become user ids through
 * `ids` and keys through `keys`, which lacks people without keys.
 */
import { hashSync } from 'bcryptjs';
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { encryptChatText, sealChatKey } from '../../client/base/crypto/chat-keys';
import { importAES_Key } from '../../client/base/crypto/aes';
import { putMember } from '../chats/membership';
import { addMessage } from '../chats/messages';
import { addChannel } from '../chats/new-channel';
import { memberId, memberIdsOf, placeOfChat, type ChatMemberRecord, type ChatRecord } from '../chats/tables';
import { randomToken } from '../people/create';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import { addFile } from './files';
import { writeHandovers } from './handovers';
import { readHistory, type HistoryLine } from './history';
import type { OpenKeys } from './key-sets';
import type { DemoChannel } from './organisation';
import { people } from './people';

const DAY = 24 * 3600;
const HANDOVER_DAYS = 20;
const FOREVER = 2147483647;

/** Whatever is set for a few people in one chat, by their names. */
interface ChatSettings {
  favorites?: string[];
  muted?: string[];
  unread?: Record<string, number>;
}

interface Written {
  chat: Readonly<ChatRecord>;
  lines: HistoryLine[];
  unread: Record<string, number>;
  /** Only of encrypted chats. */
  accessKey?: Uint8Array;
}

/** A member's copy of a chat key, as the chat's creator gives it to them. */
export async function sealedKey(
  accessKey: Uint8Array<ArrayBuffer>,
  chat: Readonly<ChatRecord>,
  memberIds: readonly number[] | null,
  receiver: Pick<OpenKeys, 'publicEncKey'>,
  { signingKey, userId }: Pick<OpenKeys, 'signingKey' | 'userId'>,
): Promise<Pick<ChatMemberRecord, 'key' | 'key_signature' | 'key_sender'>> {
  // These terms go into the sealing together with the key. Whoever checks a copy has to name the
  // same ones: for a channel the test passes its identifier, null for the members and null for the
  // expiry.
  const terms = { uniqueIdentifier: chat.unique_identifier, memberIds, expiresAt: null };
  const { encrypted, signature } = await sealChatKey(accessKey, receiver.publicEncKey, signingKey, terms);
  return { key: encrypted, key_signature: signature, key_sender: userId };
}

/** Makes chats as their members' clients would have made them: the server sees only what these let it see. */
export class ChatWriter {
  private readonly written: Written[] = [];

  constructor(
    private readonly state: State,
    private readonly ids: Map<string, number>,
    private readonly keys: Map<string, OpenKeys>,
    private readonly now: Date,
  ) {}

  async addChannel(companyId: number, channel: DemoChannel, everybody: string[]): Promise<void> {
    const { state } = this;
    const group =
      typeof channel.members === 'object' && 'group' in channel.members ? channel.members.group : undefined;
    const members = group
      ? people
          .filter(({ name, groups }) => everybody.includes(name) && groups.includes(group))
          .map(({ name }) => name)
      : channel.members === 'everybody'
        ? everybody
        : (channel.members as string[]);
    // Someone without keys could not open a sealed copy, so a closed channel is encrypted only if
    // everybody in it has keys. A channel of type 'encrypted' is flagged as encrypted below but
    // gets no access key here, as this value stays false for it.
    const encrypted = channel.type === 'closed' && members.every((name) => this.keys.has(name));
    // A group channel needs the company's groups to exist already, since the id is looked up
    // without a fallback. Neither company channels nor group channels can be left.
    const chat = addChannel(state, {
      company_id: companyId,
      name: channel.name,
      description: channel.topic,
      type: channel.type,
      password: channel.password ? hashSync(channel.password, 8) : null,
      visible: channel.visible ?? false,
      writable: channel.onlyManagersWrite ? 'selected' : 'all',
      inviteable: channel.type === 'closed' ? 'manager' : 'all',
      can_leave: channel.type !== 'company' && !group,
      show_membership_activities: true,
      group_id: group
        ? state.groups.find(({ name, company_id }) => name === group && company_id === companyId)!.id
        : null,
      mx_room_id: channel.type === 'encrypted' ? `!${randomToken(18)}:localhost` : null,
      crypto_properties: channel.type === 'encrypted' ? { encryptionMethod: 'Megolm' } : null,
      disclaimer: channel.disclaimer ?? '',
      encrypted: encrypted || channel.type === 'encrypted',
      created: unixNow() - 60 * DAY,
    });
    const [creator] = channel.managers;
    const accessKey = await this.putMembers(chat, members, creator, encrypted, channel);
    for (const name of channel.managers) {
      // A manager who is not a member has no record and is passed over. `write` is set as well,
      // for channels where only selected people may write.
      const member = state.chatMembers.get(memberId(placeOfChat(chat), this.ids.get(name)!));
      if (member) state.chatMembers.update(member, { manager: true, write: true });
    }
    this.written.push({
      chat,
      accessKey,
      lines: this.readLines(channel.history),
      unread: channel.unread ?? {},
    });
  }

  async addConversations(): Promise<void> {
    // Sections begin with a line such as `= lene mara | muted=mara`. What stands before the first
    // heading is dropped by `slice(1)`.
    const sections = readFile('conversations').split(/^= /m).slice(1);
    for (const section of sections) {
      const [head, ...rows] = section.split('\n');
      const [names, settings = ''] = head.split(' | ');
      await this.addConversation(names.trim().split(' '), readSettings(settings), rows.join('\n'));
    }
  }

  /** All messages of all chats in the order in which they were written. */
  async writeMessages(): Promise<void> {
    const rows = this.written.flatMap((written) =>
      written.lines.map((line, index) => ({ written, line, index })),
    );
    // Answers rely on this order: the message answered must already have its id in `messageIds`
    // when the answer is written. The sort is stable, so lines of one chat with equal times stay
    // as they were.
    rows.sort((a, b) => a.line.time - b.line.time);
    const messageIds = new Map<HistoryLine, number>();
    for (const { written, line } of rows) messageIds.set(line, await this.write(written, line, messageIds));
    for (const written of this.written) this.markRead(written);
  }

  accessKeyOf(chat: Readonly<ChatRecord>): Uint8Array | undefined {
    // Compared by place and not by object, so another copy of the record finds the key too.
    // Undefined for a chat without an access key or one not made by this writer.
    return this.written.find((written) => placeOfChat(written.chat) === placeOfChat(chat))?.accessKey;
  }

  private async addConversation(names: string[], settings: ChatSettings, history: string): Promise<void> {
    const encrypted = names.every((name) => this.keys.has(name));
    const lines = readHistory(history, this.now);
    // The chat begins a minute before its first message, so a history needs at least one line.
    const created = lines[0].time - 60;
    const chat = this.state.conversations.add({
      kind: 'conversation',
      unique_identifier: randomToken(),
      encrypted,
      created,
      last_action: created,
      last_activity: created,
    });
    const accessKey = await this.putMembers(chat, names, names[0], encrypted, settings);
    if (encrypted) {
      lines.unshift({ time: created, by: names[0], kind: 'encrypted', text: '', likes: [] });
      // The line put in front moves the others by one: an answer to index 2 must now point to 3.
      for (const line of lines) if (line.answers !== undefined) line.answers++;
    }
    this.written.push({ chat, accessKey, lines, unread: settings.unread ?? {} });
  }

  private async putMembers(
    chat: Readonly<ChatRecord>,
    names: string[],
    creator: string,
    encrypted: boolean,
    { favorites = [], muted = [] }: ChatSettings,
  ): Promise<Uint8Array | undefined> {
    const accessKey = encrypted ? new Uint8Array(randomBytes(32)) : undefined;
    // A conversation's key is sealed with the ids of all its members, which must therefore be
    // known before the loop; a channel's is sealed with null.
    const memberIds = chat.kind === 'conversation' ? names.map((name) => this.ids.get(name)!) : null;
    for (const name of names) {
      const member: Partial<ChatMemberRecord> = {
        joined: chat.created,
        confirmation: chat.created,
        favorite: favorites.includes(name),
        muted: muted.includes(name) ? FOREVER : null,
        disclaimer_accepted_at: chat.created,
      };
      if (accessKey) {
        const [receiver, sender] = [this.keys.get(name)!, this.keys.get(creator)!];
        Object.assign(member, await sealedKey(accessKey, chat, memberIds, receiver, sender));
      }
      putMember(this.state, chat, this.ids.get(name)!, member);
    }
    return accessKey;
  }

  private async write(
    { chat, accessKey: chatKey, lines }: Written,
    line: HistoryLine,
    messageIds: Map<HistoryLine, number>,
  ): Promise<number> {
    const { state } = this;
    const senderId = this.ids.get(line.by)!;
    // A broadcast stays readable even in an encrypted chat, and so does a file sent with it.
    const accessKey = line.broadcast ? undefined : chatKey;
    // No text, no iv: the line that opens an encrypted conversation is empty and is stored as it
    // is.
    const iv = accessKey && line.text ? randomBytes(16).toString('hex') : null;
    const text = iv ? await encryptChatText(line.text, await importAES_Key(accessKey!), iv) : line.text;
    // `answers` counts within this chat's lines, while the map is keyed by the line objects,
    // because the same index occurs in many chats.
    const answered = line.answers === undefined ? undefined : messageIds.get(lines[line.answers]);
    const message = addMessage(state, chat, senderId, {
      kind: line.kind,
      broadcast: line.broadcast,
      time: line.time,
      text,
      iv,
      encrypted: accessKey !== undefined && line.kind === 'message',
      verification: randomToken(),
      metainfo: line.text ? JSON.stringify({ v: 1, style: 'md' }) : null,
      reply_to: answered ?? null,
      file_ids: line.file ? [await addFile(state, chat, senderId, line.file, line.time, accessKey)] : [],
    });
    for (const [index, name] of line.likes.entries()) {
      const userId = this.ids.get(name)!;
      const time = Math.round(line.time + 60 * (index + 1));
      state.likes.put({ id: `${message.id}/${userId}`, message_id: message.id, user_id: userId, time });
    }
    return message.id;
  }

  /** Everybody has read everything, a few minutes after it came, except what is said to be unread. */
  private markRead({ chat, unread }: Written): void {
    const { state } = this;
    for (const userId of memberIdsOf(state, placeOfChat(chat))) {
      const name = [...this.ids].find(([, id]) => id === userId)![0];
      const waiting = state.unreadByMember.get(memberId(placeOfChat(chat), userId));
      // With five waiting and `unread` at 2, `slice(0, 3)` marks the first three. It also copies
      // the list, so updating receipts does not disturb the loop.
      for (const receipt of waiting.slice(0, waiting.length - (unread[name] ?? 0))) {
        const { time } = state.messages.get(receipt.message_id)!;
        // Between 1 and 40 minutes, and the same on each run for the same ids: message 3 and user
        // 2 give 47 % 40 + 1 = 8.
        const minutes = 1 + ((receipt.message_id * 7 + userId * 13) % 40);
        // Without the limit, a message from five minutes ago could be marked as read in the
        // future.
        state.receipts.update(receipt, { seen: Math.min(unixNow(), Math.round(time) + minutes * 60) });
      }
    }
  }

  private readLines(history: string | undefined): HistoryLine[] {
    if (!history) return [];
    if (history === 'handovers') return readHistory(writeHandovers(HANDOVER_DAYS), this.now);
    // `notes/east` stands for the section `= east` in `history/notes.txt`; without a part the
    // whole file is the history.
    const [file, part] = history.split('/');
    const text = readFile(file);
    const section = part ? text.split(/^= /m).find((one) => one.startsWith(part + '\n')) : text;
    // Cuts off the heading with its line break, which for `east` is 5 characters. A section that
    // does not exist throws here.
    return readHistory(section!.slice(part ? part.length + 1 : 0), this.now);
  }
}

const readFile = (name: string): string =>
  readFileSync(new URL(`./history/${name}.txt`, import.meta.url), 'utf8');

/** Written as "favorite=lene muted=lene unread=lene:1". */
function readSettings(text: string): ChatSettings {
  const settings = new Map(
    text
      .trim()
      .split(' ')
      .filter(Boolean)
      .map((one) => one.split('=') as [string, string]),
  );
  const list = (key: string) => settings.get(key)?.split(',') ?? [];
  return {
    favorites: list('favorite'),
    muted: list('muted'),
    unread: Object.fromEntries(
      list('unread').map((one) => {
        const [name, count] = one.split(':');
        return [name, Number(count)];
      }),
    ),
  };
}
