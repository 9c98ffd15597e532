import type { Demo } from '../demo/demo';
import { spaceOf } from '../files/tables';
import { unixNow } from '../kernel/clock';

/** Known, so that the administration's page of shared links can be tried with it. */
const DEMO_KEY = 'control-room-plans';

export function addDemoLink({ state, userIds }: Demo): void {
  const owner = userIds.get('lene')!;
  const space = spaceOf('personal', owner);
  const folder = state.foldersBySpace.get(space).find(({ name }) => name === 'Control room')!;
  state.shareLinks.add({
    key: DEMO_KEY,
    file_id: null,
    folder_id: folder.id,
    status: 'active',
    password_hash: null,
    created: unixNow() - 2 * 3600,
    created_by: owner,
    views: 14,
    downloads: 9,
  });
}
