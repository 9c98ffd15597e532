import type { State } from '../kernel/state';
import { companiesOf, type CompanyRecord } from '../company/tables';
import { mayChangeSpace } from '../files/access';
import { partsOf, type Space } from '../files/tables';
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

/** One ban is enough: a user has one personal storage for all their organisations. */
function allowsLinks(state: State, userId: number, space: Space): boolean {
  const companies = companiesOverLinks(state, userId, space);
  return companies.length > 0 && companies.every(({ settings }) => settings['share_links'] === true);
}

/** Who has a say about a user's links: for a channel's files its organisation, for the others all of the user's. */
export function companiesOverLinks(state: State, userId: number, space: Space): Readonly<CompanyRecord>[] {
  const { type, id } = partsOf(space);
  if (type !== 'channel') return companiesOf(state, userId);
  const company = state.companies.get(state.channels.get(id)?.company_id);
  return company ? [company] : [];
}
