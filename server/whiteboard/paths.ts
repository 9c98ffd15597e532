/*
 * Keeps the whiteboard links of a channel. Each member may list and add links if the company has
 * the tool, while changing one also takes being its creator or a manager. The helpers do these
 * checks before the table is touched, and linkView shapes the links that are sent out.
 */
import type { CollaboardLinkJson } from '../../client/base/protocol/chats';
import { requireChannelMember } from '../chats/access';
import { integer, shortText, text } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { requireName } from '../channels/names';
import { requireTool } from '../marketplace/access';
import { standInOrigin } from './stand-in';
import type { BoardLinkRecord } from './tables';

const MOST_LINKS = 50;
const LONGEST_LINK = 4096;

const linkView = ({ push }: Call, { link, ...record }: Readonly<BoardLinkRecord>): CollaboardLinkJson => ({
  ...record,
  short_link: link.startsWith('/') ? standInOrigin(new URL(push.address).port) + link : link,
});

/**
 * Returns the member, so that a caller can go on to ask whether he is a manager.
 */
function requireBoardUser(call: Call, channelId: number) {
  const { chat, member } = requireChannelMember(call, channelId);
  requireTool(call.state, chat.company_id, 'collaboard');
  return member;
}

/**
 * Access to the channel is checked even for the creator, so whoever has left it cannot change his
 * old links.
 */
function requireOwnLink(call: Call, id: number): Readonly<BoardLinkRecord> {
  const link = call.state.boardLinks.get(id) ?? refuse('no_permission', 'You have no access to this chat');
  return requireBoardUser(call, link.channel_id).manager || link.created_by === call.user.id
    ? link
    : refuse('no_permission', 'Only its creator and the managers may change a link');
}

path('/collaboard/list', { channel_id: integer }, (call, { channel_id }) => {
  requireBoardUser(call, channel_id);
  return {
    collaboard_links: call.state.boardLinksByChannel.get(channel_id).map((link) => linkView(call, link)),
  };
});

path('/collaboard/create', { channel_id: integer, link: text, name: shortText }, (call, form) => {
  const { state, user } = call;
  const { channel_id } = form;
  const link = form.link.trim();
  requireBoardUser(call, channel_id);
  if (!/^https?:/i.test(link) || !URL.canParse(link) || link.length > LONGEST_LINK)
    refuse('invalid_value', 'This is not a web address');
  // With 49 links the fiftieth is still accepted.
  if (state.boardLinksByChannel.count(channel_id) >= MOST_LINKS)
    refuse('operation_failed', 'The channel has too many links');
  const added = state.boardLinks.add({ channel_id, link, name: requireName(form.name), created_by: user.id });
  return { collaboard_link: linkView(call, added) };
});

path(
  '/collaboard/edit',
  { collaboard_link_id: integer, name: shortText },
  (call, { collaboard_link_id, name }) => {
    call.state.boardLinks.update(requireOwnLink(call, collaboard_link_id), { name: requireName(name) });
    return { success: true };
  },
);

path('/collaboard/delete', { collaboard_link_id: integer }, (call, { collaboard_link_id }) => {
  call.state.boardLinks.delete(requireOwnLink(call, collaboard_link_id).id);
  return { success: true };
});
