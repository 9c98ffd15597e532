/*
 * Clears out a channel table by table and announces it at the end. The recipients are collected
 * first, because they come from the very tables that are then emptied.
 */
import { tellChannel } from '../chats/events';
import { placeOfChat, type ChannelRecord } from '../chats/tables';
import { membershipOf } from '../company/tables';
import type { Call } from '../kernel/path';
import { deletePicture } from '../pictures/pictures';

/** Deletes a channel with everything in it, and tells its members, whoever asked to join and whoever is invited. */
export function deleteChannel(call: Pick<Call, 'state' | 'push'>, chat: Readonly<ChannelRecord>): void {
  const { state } = call;
  const place = placeOfChat(chat);
  // Open requests are chat members too, so they are covered by the first list. Whoever has left
  // the company is dropped.
  const concerned = [
    ...state.chatMembersByChat.get(place).map(({ user_id }) => user_id),
    ...state.invitesByChannel.get(chat.id).map(({ recipient_id }) => recipient_id),
  ].filter((id) => membershipOf(state, id, chat.company_id));
  // Receipts and likes are looked up by message, so they go before their message does.
  for (const message of state.messagesByChat.get(place)) {
    for (const { id } of state.receiptsByMessage.get(message.id)) state.receipts.delete(id);
    for (const { id } of state.likesByMessage.get(message.id)) state.likes.delete(id);
    state.messages.delete(message.id);
  }
  // Likewise, bookmarks hang on the membership and not on the channel.
  for (const member of state.chatMembersByChat.get(place)) {
    for (const { id } of state.bookmarksByMember.get(member.id)) state.bookmarks.delete(id);
    state.chatMembers.delete(member.id);
  }
  for (const { id } of state.invitesByChannel.get(chat.id)) state.invites.delete(id);
  for (const { id } of state.webhooksByChannel.get(chat.id)) state.webhooks.delete(id);
  for (const { id } of state.boardLinksByChannel.get(chat.id)) state.boardLinks.delete(id);
  deletePicture(state, chat.image);
  state.channels.delete(chat.id);
  tellChannel(call, concerned, 'channel_deleted', chat);
}
