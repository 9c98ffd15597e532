/*
 * Lets users manage the public link of a file or folder they own. Each call turns the form into an
 * item through `requireOwnItem` and finds its link by that item. Creating and reactivating also
 * require that the item may be published; looking, revoking and deleting do not, so a user who
 * lost that right can still withdraw a link.
 */
import type { ShareLinkJson } from '../../client/base/protocol/files';
import { hash } from 'bcryptjs';
import { integer, optional, shortText } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { randomToken } from '../people/create';
import { unixNow } from '../kernel/clock';
import { userView } from '../people/views';
import { mayPublish, ownsItem } from './access';
import { PUBLIC_PATH } from './public-link';
import { itemKey, type SharedItem, type ShareLinkRecord } from './tables';

const itemFields = { file_id: optional(integer), folder_id: optional(integer) };
type ItemForm = { file_id?: number; folder_id?: number };

path('/share/get', itemFields, (call, form) => {
  const link = findLink(call, requireOwnItem(call, form));
  return { share: link ? linkView(call, link) : {} };
});

path('/share/create', { ...itemFields, password: optional(shortText) }, async (call, form) => {
  // Hashing is the only wait here and comes before the checks, so nothing can change between
  // checking the item, looking for a former link and writing. Two simultaneous requests therefore
  // cannot both add one.
  const password_hash = form.password ? await hash(form.password, 10) : null;
  const item = requireOwnItem(call, form);
  requirePublishable(call, item);
  // A repeated request keeps the address. One without a password does not take off that of another device.
  const former = findLink(call, item);
  const link = former
    ? call.state.shareLinks.update(former, {
        password_hash: password_hash ?? former.password_hash,
        status: 'active',
      })
    : call.state.shareLinks.add({
        ...item,
        key: randomToken(),
        status: 'active',
        password_hash,
        created: unixNow(),
        created_by: call.user.id,
        views: 0,
        downloads: 0,
      });
  return { share: linkView(call, link) };
});

path('/share/revoke', itemFields, (call, form) => ({
  share: linkView(call, call.state.shareLinks.update(requireLink(call, form), { status: 'revoked' })),
}));

path('/share/reactivate', itemFields, (call, form) => {
  const link = requireLink(call, form);
  requirePublishable(call, link);
  return { share: linkView(call, call.state.shareLinks.update(link, { status: 'active' })) };
});

// Deleting a link that does not exist also succeeds, unlike revoking, which needs a link to
// change.
path('/share/delete', itemFields, (call, form) => {
  const link = findLink(call, requireOwnItem(call, form));
  if (link) call.state.shareLinks.delete(link.id);
  return { success: true };
});

function requireOwnItem({ state, user }: Call, { file_id, folder_id }: ItemForm): SharedItem {
  // Both sides are equal when both ids are missing or both are given, and each case is refused. An
  // id of 0 counts as missing and becomes null below.
  if (!file_id === !folder_id) refuse('missing_values', 'Name either a file or a folder');
  const item = { file_id: file_id || null, folder_id: folder_id || null };
  return ownsItem(state, user.id, item) ? item : refuse('no_permission', 'You have no such item');
}

function requirePublishable({ state, user }: Call, item: SharedItem): void {
  if (!mayPublish(state, user.id, item)) refuse('no_permission', 'This item may not be shared by link');
}

const findLink = ({ state }: Call, item: SharedItem) => state.shareLinksByItem.first(itemKey(item));

const requireLink = (call: Call, form: ItemForm): Readonly<ShareLinkRecord> =>
  findLink(call, requireOwnItem(call, form)) ?? refuse('invalid_value', 'This item has no link');

/**
 * Takes the password hash out before the rest is spread, so clients learn just whether there is
 * one. `created_by` becomes null when the user no longer exists.
 */
export function linkView(
  call: Call,
  { password_hash, created_by, ...link }: Readonly<ShareLinkRecord>,
): ShareLinkJson {
  const creator = call.state.users.get(created_by);
  return {
    ...link,
    url: call.origin + PUBLIC_PATH + link.key,
    protected: password_hash !== null,
    created_by: creator ? userView(call, creator) : null,
  };
}
