/*
 * Answers searches over chats and file storages. Messages are picked by time and returned as one
 * sorted page, while files and folders are matched by name on the server. Every path settles first
 * what the caller may open, by chat or by storage, and turns records into views at the end.
 */
import { integer, oneOf, optional, seconds, text } from '../kernel/fields';
import { path } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { findOwnChat, placeFromForm, requireReadable } from '../chats/access';
import { messagesOf } from '../chats/messages';
import { messageView } from '../chats/views';
import { mayOpenSpace } from '../files/access';
import { insideFolder } from '../files/folders';
import { fileView, folderView } from '../files/views';
import { matchesSearch, page } from '../kernel/listing';
import { spaceOf } from '../files/tables';

/**
 * The server cannot search encrypted texts: it hands out the messages of a time window, newest first,
 * and the client searches them.
 */
path(
  '/search/messages',
  {
    start_time: seconds,
    end_time: seconds,
    channel_id: optional(integer),
    conversation_id: optional(integer),
    offset: integer,
    limit: integer,
  },
  (call, { start_time, end_time, offset, limit, ...form }) => {
    // Without a chat in the form, the search covers the user's chats; those that `findOwnChat`
    // does not yield are dropped silently. A named chat that is not readable is refused instead.
    const { state, user } = call;
    const chats =
      form.channel_id || form.conversation_id
        ? [requireReadable(call, placeFromForm(form))]
        : state.chatMembersByUser.get(user.id).flatMap(({ chat }) => findOwnChat(call, chat)?.chat ?? []);
    // `end_time + 1` takes in the whole last second: with an `end_time` of 100, a message at 100.9
    // still counts. Sorting happens across chats, before paging, or the offsets would not fit
    // together.
    const found = chats
      .flatMap((chat) => messagesOf(call, chat))
      .filter(
        ({ kind, deleted, time }) =>
          kind === 'message' && !deleted && time >= start_time && time < end_time + 1,
      )
      .sort((a, b) => b.time - a.time);
    return { results: { messages: page(found, offset, limit).map((message) => messageView(call, message)) } };
  },
);

const inSpace = {
  searchtag: text,
  folder_id: integer,
  type: oneOf('personal', 'channel', 'conversation'),
  type_id: integer,
};

path('/search/files', inSpace, (call, { searchtag, folder_id, type, type_id }) => {
  const space = spaceOf(type, type_id);
  if (!mayOpenSpace(call, space)) refuse('no_permission', 'This storage is not open to you');
  // Holds the ids of the folders covered by the search, so a file is tested by the folder it lies
  // in.
  const inside = insideFolder(call.state, space, folder_id);
  const files = call.state.filesBySpace.get(space);
  return {
    results: files
      .filter((file) => inside.has(file.folder_id) && matchesSearch(file.name, searchtag))
      .map((file) => fileView(call, file)),
  };
});

path('/search/folders', inSpace, (call, { searchtag, folder_id, type, type_id }) => {
  const space = spaceOf(type, type_id);
  if (!mayOpenSpace(call, space)) refuse('no_permission', 'This storage is not open to you');
  // Folders are tested by their parent's id, not their own, so a match is something lying inside a
  // covered folder.
  const inside = insideFolder(call.state, space, folder_id);
  return {
    results: call.state.foldersBySpace
      .get(space)
      .filter((folder) => inside.has(folder.parent_id) && matchesSearch(folder.name, searchtag))
      .map((folder) => folderView(call, folder)),
  };
});
