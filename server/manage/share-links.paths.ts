import { audit } from '../audit/audit';
import { companiesOf, hasPermission } from '../company/tables';
import { insideFolder } from '../files/folders';
import { fileView } from '../files/views';
import { text } from '../kernel/fields';
import { path } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { companiesOverLinks } from '../shares/access';
import { linkView } from '../shares/paths';
import { PUBLIC_PATH } from '../shares/public-link';
import type { ShareLinkRecord } from '../shares/tables';

const PERMISSION = 'admin_view_sharelink_details';

// Clients tell the refusals apart by the digit at the end of their messages.
const refuseViewer = () => refuse('no_permission', 'You may not look into this link (4)');

path('/manage/get_sharelink_details', { share_link: text }, (call, { share_link }) => {
  const { state, user } = call;
  const isAdministered = ({ id }: { id: number }) => hasPermission(state, user.id, id, PERMISSION);
  if (!companiesOf(state, user.id).some(isAdministered)) refuseViewer();

  const address = share_link.trim();
  if (!URL.canParse(address)) refuse('invalid_value', 'This is not an address (1)');
  const { pathname } = new URL(address);
  if (!pathname.startsWith(PUBLIC_PATH))
    refuse('invalid_value', 'This is not the address of a share link (3)');
  const link = state.shareLinksByKey.first(pathname.slice(PUBLIC_PATH.length));
  const item = link && (state.files.get(link.file_id) ?? state.folders.get(link.folder_id));
  if (!item) return refuse('invalid_value', 'There is no such link (2)');
  const company =
    companiesOverLinks(state, link.created_by, item.space).find(isAdministered) ?? refuseViewer();

  audit(call, company.id, 'storage', 'get_sharelink_details', { params: { share_id: link.id } });
  // A preview would show content that the link's password protects.
  const files = filesBehind(state, link).map((file) => ({ ...fileView(call, file), base_64: null }));
  return { share: linkView(call, link), share_files: files };
});

/** Encrypted files are no part of a shared folder. */
function filesBehind(state: State, { file_id, folder_id }: Readonly<ShareLinkRecord>) {
  const file = state.files.get(file_id);
  const folder = state.folders.get(folder_id);
  if (!folder) return file ? [file] : [];
  const inside = insideFolder(state, folder.space, folder.id);
  return state.filesBySpace.get(folder.space).filter((one) => inside.has(one.folder_id) && !one.encrypted);
}
