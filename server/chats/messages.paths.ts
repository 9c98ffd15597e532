import type { MessageJson } from '../../client/base/protocol/messages';
import {
  boolean,
  decimal,
  integer,
  jsonIntegers,
  jsonRecord,
  jsonTexts,
  nullable,
  oneOf,
  optional,
  shortText,
  text,
  texts,
} from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { pushEvent } from '../kernel/push';
import { refuse } from '../kernel/refusal';
import {
  companySettings,
  findOwnChat,
  mayDeleteOthers,
  mayRead,
  placeFromForm,
  readersOf,
  requireMember,
  requireMessage,
  requireReadable,
  requireWriting,
} from './access';
import { tellChannel, tellUnread } from './events';
import {
  deleteMessage,
  findRetried,
  markRead,
  messagesOf,
  openChat,
  sendMessage,
  withoutExpired,
  type NewMessage,
} from './messages';
import { MAX_ATTACHED, isCiphertext, requireContent, requireFiles } from './message-limits';
import { locationOf } from './locations.paths';
import { messageView } from './views';
import { page } from '../kernel/listing';
import { memberOf, placeOf, type ChatRecord } from './tables';
import { companiesOf } from '../company/tables';
import { unixNow } from '../kernel/clock';

const MAX_INFOS = 100;
const chatType = oneOf('channel', 'conversation');

path(
  '/message/content',
  {
    conversation_id: optional(integer),
    channel_id: optional(integer),
    source: chatType,
    before_timestamp: optional(decimal),
    timestamp: optional(decimal),
    limit: integer,
    offset: optional(integer),
    order_by_timestamp: oneOf('ASC', 'DESC'),
    preview: boolean,
    fields: texts,
    only_messages_having_files: boolean,
  },
  (call, form) => {
    const { order_by_timestamp: order, offset = 0, before_timestamp: before, timestamp: since } = form;
    const place = placeFromForm(form);
    const chat = requireReadable(call, place);
    const member = memberOf(call.state, place, call.user.id);
    const wanted = messagesOf(call, chat).filter(
      (message) =>
        (since === undefined || toMilliseconds(message.time) >= toMilliseconds(since)) &&
        (before === undefined || toMilliseconds(message.time) < toMilliseconds(before)) &&
        (!form.only_messages_having_files || message.file_ids.some((id) => call.state.files.get(id))),
    );
    // The order picks the window, the answer turns it round: newest first picked, oldest first answered.
    const picked = page(order === 'DESC' ? wanted.reverse() : wanted, offset, form.limit).reverse();
    // Read before the marks of this very call: a client shows what was new by them.
    const messages = picked.map((message) => only(form.fields, messageView(call, message)));
    const isOpening =
      !form.preview && offset === 0 && before === undefined && since === undefined && order === 'DESC';
    if (member && isOpening && !form.only_messages_having_files)
      openChat(call, { chat, place, member }, picked);
    return { messages };
  },
);

const toMilliseconds = (seconds: number): number => Math.round(seconds * 1000);

/** Only the named members of a record, and its id; all when none is named. */
const only = (fields: readonly string[] | undefined, record: MessageJson) =>
  fields?.length
    ? Object.fromEntries(Object.entries(record).filter(([name]) => name === 'id' || fields.includes(name)))
    : record;

path(
  '/message/infos',
  { message_ids: jsonIntegers, fields: optional(nullable(jsonTexts)) },
  (call, { message_ids, fields }) => {
    if (message_ids.length > MAX_INFOS) refuse('limit_reached', `At most ${MAX_INFOS} messages at once`);
    const messages = message_ids.flatMap((id) => call.state.messages.get(id) ?? []);
    return {
      messages: withoutExpired(call, messages)
        .filter(({ chat }) => mayRead(call.state, chat, call.user.id))
        .map((message) => only(fields ?? [], messageView(call, message))),
    };
  },
);

path('/message/hash', { hash: text }, (call, { hash }) => {
  const message = call.state.messagesByHash.first(hash);
  if (!message || !withoutExpired(call, [message]).length)
    return refuse('no_permission', 'There is no such message');
  requireReadable(call, message.chat);
  return { message: messageView(call, message) };
});

path(
  '/message/send',
  {
    target: chatType,
    channel_id: optional(integer),
    conversation_id: optional(integer),
    text: optional(text),
    files: optional(nullable(jsonIntegers)),
    url: optional(nullable(jsonTexts)),
    longitude: optional(shortText),
    latitude: optional(shortText),
    encrypted: boolean,
    iv: optional(shortText),
    verification: optional(shortText),
    type: oneOf('text', 'location', 'livelocation', 'audio', 'sticker'),
    reply_to: optional(integer),
    is_forwarded: optional(boolean),
    metainfo: optional(nullable(jsonRecord)),
    messagePayload: optional(nullable(jsonRecord)),
  },
  (call, form) => {
    const { state, user } = call;
    const own = requireMember(call, placeFromForm(form));
    requireWriting(own);
    const retried = findRetried(state, own.place, user.id, form.verification ?? '');
    if (retried) return { message: messageView(call, retried) };

    const file_ids = requireFiles(call, form.files ?? []);
    if (own.chat.encrypted) requireEncryptedFiles(call, file_ids);
    const answered = state.messages.get(form.reply_to);
    if (form.reply_to && !(answered && mayRead(state, answered.chat, user.id))) {
      refuse('invalid_value', 'The answered message does not exist');
    }
    const message: NewMessage = {
      type: form.type,
      text: form.text ?? '',
      encrypted: form.encrypted,
      iv: form.iv ?? null,
      verification: form.verification ?? '',
      messagePayload: form.messagePayload ? JSON.stringify(form.messagePayload) : null,
      metainfo: form.metainfo ? JSON.stringify(form.metainfo) : null,
      file_ids,
      links: [...new Set(form.url)].slice(0, MAX_ATTACHED).flatMap((url) => {
        const link = state.linksByUrl.first(url);
        return link ? [{ ...link }] : [];
      }),
      location: locationOf(form),
      reply_to: answered?.id ?? null,
      is_forwarded: form.is_forwarded ?? false,
    };
    requireContent(message);
    requireCiphertext(own.chat, message);
    return { message: messageView(call, sendMessage(call, own.chat, message)) };
  },
);

/** One organisation's ban on unencrypted files of the personal storage binds its members in all encrypted chats. */
function requireEncryptedFiles({ state, user }: Call, fileIds: number[]): void {
  const files = fileIds.flatMap((id) => state.files.get(id) ?? []);
  if (
    files.some(({ encrypted, space }) => !encrypted && space.startsWith('personal/')) &&
    companiesOf(state, user.id).some(
      ({ settings }) => !settings['share_unencrypted_files_into_encrypted_chats'],
    )
  )
    refuse('no_permission', 'Unencrypted files may not be shared into an encrypted chat');
}

/** Nothing readable gets into an encrypted chat, not even from a client that still takes it for an open one. */
function requireCiphertext(chat: Readonly<ChatRecord>, message: NewMessage): void {
  if (chat.encrypted !== message.encrypted) {
    refuse('invalid_value', `The chat is ${chat.encrypted ? '' : 'not '}encrypted`);
  }
  if (!chat.encrypted) return;
  const usesDevices = chat.kind === 'channel' && chat.type === 'encrypted';
  if (usesDevices ? message.text : message.text && !isCiphertext(message.text)) {
    refuse('invalid_value', 'The text is not encrypted');
  }
  if (message.text && !/^[0-9a-f]{32}$/i.test(message.iv ?? '')) {
    refuse('missing_values', 'The encrypted text needs its IV');
  }
}

path('/message/delete', { message_id: integer }, (call, { message_id }) => {
  const { message, ...own } = requireMessage(call, message_id);
  // Else a member could hide that they joined, or that their key changed.
  if (message.kind !== 'message') refuse('no_permission', 'What happened in a chat stays in it');
  const isOwn = message.sender_id === call.user.id;
  const isAllowed = isOwn
    ? companySettings(call, own.chat).some((settings) => settings['can_delete_messages'])
    : mayDeleteOthers(call, own);
  if (!isAllowed || message.broadcast) refuse('no_permission', 'You may not delete this message');
  if (!message.deleted) deleteMessage(call, own.chat, message, !isOwn);
  return { success: true };
});

pushEvent('message_read', (sender, messageId) => {
  const { state } = sender;
  const message = typeof messageId === 'number' ? state.messages.get(messageId) : undefined;
  const own = message && findOwnChat(sender, message.chat);
  if (!own || !markRead(sender, own.member, [message]).length) return;
  const { chat, member } = own;
  // The other windows and devices count this down by one; this window has done so already.
  sender.push.notifyOtherWindows(sender, 'object_change', {
    event: 'read',
    type: 'message',
    time: unixNow(),
    object: {
      id: message.id,
      conversation_id: chat.kind === 'conversation' ? chat.id : 0,
      channel_id: chat.kind === 'channel' ? chat.id : 0,
      thread_id: null,
    },
  });
  if (member.is_marked_as_unread) {
    state.chatMembers.update(member, { is_marked_as_unread: false });
    tellUnread(sender, chat, member);
  } else if (chat.kind === 'channel' && state.unreadByMember.count(member.id) === 0) {
    // Those before the first page were read at once, and of a channel the devices are told only the end.
    tellChannel(sender, [sender.user.id], 'channel_unread_count_changed', chat);
  }
});

// The device and its client key come first; the connection has long said whose it is.
pushEvent('started-typing', (sender, _device, _key, type, id) => {
  if ((type !== 'channel' && type !== 'conversation') || typeof id !== 'number') return;
  const own = findOwnChat(sender, placeOf(type, id));
  if (!own) return;
  const others = readersOf(sender.state, own.chat).filter((userId) => userId !== sender.user.id);
  sender.push.notify(others, 'user-started-typing', type, id, sender.user.id);
});
