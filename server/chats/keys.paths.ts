/*
 * Handles the requests by which members give each other copies of chat keys, store their own
 * copies, ask for a key again and attach keys to files. Both requests that store chat keys run the
 * copy through checkChatKey, with the member list from signedMembers, before they write it to a
 * member's record and clear key_requested. The reset request sets that same field and notifies the
 * other members who hold a key.
 */
import { requireFile } from '../files/access';
import { findOwnChat, requireMember } from './access';
import { lacksKey, missingKeysFor } from './missing-keys';
import { integer, json, oneOf, optional, seconds, text } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { memberIdsOf, membersOf, placeOf, type ChatPlace, type ChatType } from './tables';
import { checkChatKey } from '../keys/tables';
import { addNotification } from '../notifications/tables';
import { unixNow } from '../kernel/clock';
import { userView } from '../people/views';

path('/security/get_missing_keys', { user_id: optional(integer) }, ({ state, user }, { user_id }) => ({
  content: missingKeysFor(state, user.id, user_id),
}));

path(
  '/security/set_missing_key',
  {
    user_id: integer,
    type: oneOf('channel', 'conversation'),
    type_id: integer,
    key: text,
    signature: optional(text),
    expiry: optional(seconds),
  },
  (call, { user_id, type, type_id, ...sent }) => {
    const place = placeOf(type, type_id);
    const { chat } = requireMember(call, place);
    // The lookup runs as the receiving user instead of the caller, because the record it finds is
    // the one that gets the key.
    const { member } =
      findOwnChat({ state: call.state, user: { id: user_id } }, place) ??
      refuse('no_permission', 'This user is not a member of this chat');
    // A good copy stays: else any member could lock another one out.
    if (!lacksKey(member)) refuse('operation_failed', 'This user has the key already');
    const copy = checkChatKey(
      call.state,
      call.user.id,
      { id: user_id, ...sent },
      chat.unique_identifier,
      signedMembers(call, place),
    );
    // checkChatKey can return a copy without a key. Stopping here leaves the member's record as it
    // was and sends no event.
    if (!copy.key) refuse('operation_failed', 'This user is just replacing their keys');
    call.state.chatMembers.update(member, { ...copy, key_requested: null });
    // The id's field name follows the type: a key for channel 5 is announced with channel_id: 5,
    // one for conversation 5 with conversation_id: 5.
    call.push.notify([user_id], 'recieving_key', {
      [`${type}_id`]: type_id,
      key: copy.key,
      signature: copy.key_signature,
      key_sender_id: call.user.id,
      expiry: copy.signature_expiry,
    });
    return { success: true };
  },
);

type Copies = Record<'channels' | 'conversations', Record<string, string | null>>;
const copies = json<Copies>('JSON with "channels" and "conversations"', (value): value is Copies => {
  const { channels, conversations } = (value ?? {}) as Copies;
  // Chat ids are property names here, so they arrive as strings: "12" passes, "-1" and "1.5" do
  // not. A null copy passes this check, but among the keys it is refused later.
  return [channels, conversations].every(
    (part) =>
      part !== null &&
      typeof part === 'object' &&
      Object.entries(part).every(
        ([id, copy]) => /^\d+$/.test(id) && (copy === null || typeof copy === 'string'),
      ),
  );
});

path(
  '/security/set_personal_access_keys',
  { keys: copies, signatures: copies },
  (call, { keys, signatures }) => {
    // The whole form is checked before the loop below updates any member, so a refusal at the
    // third chat leaves the first two records untouched as well.
    const checked = (['channel', 'conversation'] as ChatType[]).flatMap((type) =>
      Object.entries(keys[`${type}s`]).map(([id, key]) => {
        const place = placeOf(type, Number(id));
        const { chat, member } = requireMember(call, place);
        // Both null and an empty string count as a missing key.
        const sent = {
          key: key || refuse('missing_values', 'A key is missing'),
          signature: signatures[`${type}s`][id],
        };
        const copy = checkChatKey(
          call.state,
          call.user.id,
          sent,
          chat.unique_identifier,
          signedMembers(call, place),
        );
        return { member, copy };
      }),
    );
    for (const { member, copy } of checked)
      call.state.chatMembers.update(member, { ...copy, key_requested: null });
    return { success: true };
  },
);

path(
  '/security/reset_content_key',
  { channel_id: optional(integer), conversation_id: optional(integer) },
  (call, { channel_id, conversation_id }) => {
    const { state, user, push } = call;
    // The channel wins if both ids are sent; with neither, the lookup goes to conversation 0.
    const place =
      channel_id !== undefined
        ? placeOf('channel', channel_id)
        : placeOf('conversation', conversation_id ?? 0);
    state.chatMembers.update(requireMember(call, place).member, { key_requested: unixNow() });
    // Only others who have a copy themselves can pass one on, so the caller and members without a
    // key are not asked.
    const holders = membersOf(state, place).filter(({ user_id, key }) => user_id !== user.id && key !== null);
    for (const { user_id } of holders) addNotification(state, user_id, 'key_request', user.id);
    push.notify(
      holders.map(({ user_id }) => user_id),
      'key_request',
      { asking_user: userView(call, user), channel_id, conversation_id },
    );
    return { success: true };
  },
);

path(
  '/security/set_file_access_key',
  { file_id: integer, target: oneOf('channel', 'conversation'), target_id: integer, key: text, iv: text },
  (call, form) => {
    const file = requireFile(call, form.file_id);
    const { place } = requireMember(call, placeOf(form.target, form.target_id));
    const { fileKeys, messagesByChat } = call.state;
    // The id joins file and chat, so one file sent to two chats has a separate key in each.
    const id = `${file.id}/${place}`;
    // The key counts once the file is in the chat: then others may still forward it there, but only its owner may
    // replace the key. Before, a member could leave a bad one behind for whoever sends the file.
    const isInChat = () =>
      file.space === place || messagesByChat.get(place).some(({ file_ids }) => file_ids.includes(file.id));
    // A write goes through if there is no key yet, if the caller owns the file, or if the file is
    // not in the chat yet. Otherwise the stored key stays, and the caller still gets a success.
    if (!fileKeys.get(id) || file.owner_id === call.user.id || !isInChat()) fileKeys.put({ id, ...form });
    return { success: true };
  },
);

/** The signature of a conversation's key covers who its members are; a channel's members come and go. */
const signedMembers = ({ state }: Call, place: ChatPlace): number[] | null =>
  place.startsWith('channel') ? null : memberIdsOf(state, place);
