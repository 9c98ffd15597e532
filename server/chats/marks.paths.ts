/*
 * Sets and removes likes and bookmarks, and lists them and the read receipts page by page. setLike
 * and setBookmark each serve two requests with a flag for the direction, and build the record's id
 * from its owner and the message, so a repeated request meets the same record. Changed likes are
 * announced to the chat's readers, bookmarks only to the user who keeps them.
 */
import type { MessageReactionJson, MessageSeenByJson } from '../../client/base/protocol/messages';
import { integer, oneOf, optional } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import {
  companySettings,
  readersOf,
  requireMemberOf,
  requireMessage,
  requireReadableMessage,
} from './access';
import { tellMessageChange } from './events';
import { countReaders, deleteExpired } from './messages';
import { messageView } from './views';
import { page } from '../kernel/listing';
import { type MessageRecord } from './tables';
import { unixNow } from '../kernel/clock';
import { userView } from '../people/views';

// What people do about a message: like it, keep it as a bookmark, read it.

const MAX_BOOKMARKS = 100;

path('/message/like', { message_id: integer }, (call, { message_id }) => setLike(call, message_id, true));
path('/message/unlike', { message_id: integer }, (call, { message_id }) => setLike(call, message_id, false));

function setLike(call: Call, messageId: number, liked: boolean) {
  const { state, user } = call;
  const { chat, message } = requireMessage(call, messageId);
  const id = `${messageId}/${user.id}`;
  // Liking twice, or unliking what was not liked, succeeds without a new record or an event. The
  // first like keeps its time.
  if (liked === (state.likes.get(id) !== undefined)) return { success: true };
  // Only a new like needs a standing message; an old one can still be withdrawn after the message
  // was deleted.
  if (liked) requireStanding(message);
  if (liked) state.likes.put({ id, message_id: messageId, user_id: user.id, time: unixNow() });
  else state.likes.delete(id);
  tellMessageChange(call, readersOf(state, chat), liked ? 'liked' : 'unliked', message);
  return { success: true };
}

path(
  '/message/list_likes',
  { message_id: integer, offset: optional(integer), limit: optional(integer) },
  (call, { message_id, offset, limit }) => {
    const { chat, message } = requireReadableMessage(call, message_id);
    // One settings entry that allows the details is enough; if there is none at all, the request
    // is refused.
    if (!companySettings(call, chat).some((settings) => settings['show_message_reaction_details']))
      refuse('no_permission', 'Your organisation does not show who liked a message');
    const likes = page(call.state.likesByMessage.get(message.id), offset, limit);
    return {
      likes: likes.map(({ id, user_id, time }): MessageReactionJson => ({
        id,
        user: userView(call, call.state.users.get(user_id)!),
        created_at: time,
        liked_at: time,
      })),
    };
  },
);

path('/message/flag', { message_id: integer }, (call, { message_id }) => setBookmark(call, message_id, true));
path('/message/unflag', { message_id: integer }, (call, { message_id }) =>
  setBookmark(call, message_id, false),
);

function setBookmark(call: Call, messageId: number, flagged: boolean) {
  const { state, user } = call;
  const { member, message } = requireMessage(call, messageId);
  // The id starts with the member record, not the user, which is why the limit below counts for
  // each chat separately.
  const id = `${member.id}/${messageId}`;
  if (flagged) {
    requireStanding(message);
    // The limit applies to new bookmarks only. With 100 stored, flagging one of them again still
    // works and renews its time, while a 101st message is refused.
    if (!state.bookmarks.get(id) && state.bookmarksByMember.count(member.id) >= MAX_BOOKMARKS)
      refuse('limit_reached', `At most ${MAX_BOOKMARKS} bookmarks in one chat`);
    const bookmark = { message_id: messageId, member: member.id, user_id: user.id, time: unixNow() };
    state.bookmarks.put({ id, ...bookmark });
  } else state.bookmarks.delete(id);
  tellMessageChange(call, [user.id], flagged ? 'flagged' : 'unflagged', message);
  return { success: true };
}

path(
  '/message/list_flagged_messages',
  { type: oneOf('channel', 'conversation'), type_id: integer, offset: integer, limit: integer },
  (call, { type, type_id, offset, limit }) => {
    const { chat, member } = requireMemberOf(call, type, type_id);
    // This has to come before the bookmarks are read, so that messages it removes are not listed.
    deleteExpired(call, chat);
    // A bookmark can outlive its message; the empty array makes flatMap drop it. The order follows
    // the time of the message, not that of the bookmark.
    const messages = call.state.bookmarksByMember
      .get(member.id)
      .flatMap(({ message_id }) => call.state.messages.get(message_id) ?? [])
      .sort((a, b) => b.time - a.time);
    // Pages are counted from the newest message, but each one is returned oldest first: of times
    // 10, 20, 30 and 40, a first page of two holds 30, then 40.
    return {
      messages: page(messages, offset, limit)
        .reverse()
        .map((message) => messageView(call, message)),
    };
  },
);

path(
  '/message/list_message_seen_users',
  { message_id: integer, offset: integer, limit: integer },
  (call, { message_id, offset, limit }) => {
    const { message } = requireReadableMessage(call, message_id);
    // A receipt with seen null belongs to somebody who has not read the message. Dropping these
    // first is what lets the sort treat seen as a number.
    const readers = call.state.receiptsByMessage
      .get(message.id)
      .filter(({ seen }) => seen !== null)
      .sort((a, b) => a.seen! - b.seen!);
    return {
      message_seen_users: page(readers, offset, limit).map(({ user_id, seen }): MessageSeenByJson => {
        const { first_name, last_name, image, deleted } = userView(call, call.state.users.get(user_id)!);
        return { user_id, first_name, last_name, image, deleted, time: seen };
      }),
    };
  },
);

path('/message/get_message_seen_users_count', { message_id: integer }, (call, { message_id }) => ({
  message_seen_count: countReaders(call.state, requireReadableMessage(call, message_id).message.id),
}));

/**
 * Refuses deleted messages and entries of another kind than "message". Callers use it before
 * adding a mark, not before removing one.
 */
function requireStanding({ deleted, kind }: Readonly<MessageRecord>): void {
  if (deleted || kind !== 'message') refuse('invalid_value', 'This is not a message any more, or never was');
}
