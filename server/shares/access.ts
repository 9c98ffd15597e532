import type { State } from '../kernel/state';
import { mayChangeSpace } from '../files/access';
import { partsOf, type Space } from '../files/tables';
import { currentMemberships } from '../people/tables';
import type { SharedItem } from './tables';

/** Only the owner of a file or the creator of a folder sees and changes its link. */
export function ownsItem(state: State, userId: number, { file_id, folder_id }: SharedItem): boolean {
  return (file_id ? state.files.get(file_id)?.owner_id : state.folders.get(folder_id)?.creator) === userId;
}

/** Checked again whenever a link is opened, so that it stops working when its creator loses the right. */
export function mayPublish(state: State, userId: number, item: SharedItem): boolean {
  const user = state.users.get(userId);
  if (!user || !ownsItem(state, userId, item)) return false;
  const file = state.files.get(item.file_id);
  const { space } = file ?? state.folders.get(item.folder_id)!;
  return !file?.encrypted && mayChangeSpace({ state, user }, space) && allowsLinks(state, userId, space);
}

/** A channel's organisation decides for its files, any of the user's organisations for the others. */
function allowsLinks(state: State, userId: number, space: Space): boolean {
  const { type, id } = partsOf(space);
  const companyIds =
    type === 'channel'
      ? [state.channels.get(id)?.company_id]
      : currentMemberships(state, userId).map(({ company_id }) => company_id);
  return companyIds.some((companyId) => state.companies.get(companyId)?.settings['share_links'] === true);
}
