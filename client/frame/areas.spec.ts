/*
 * Checks which areas the navigation bar offers to different viewers. The paths are joined into one
 * string, so a wrong order fails as well as a wrong choice.
 */
import { Company } from '@core/models/company/company';
import { Permissions } from '@core/models/company/permissions';
import { offeredAreas } from './areas';

const everyTool = ['calendar', 'survey', 'broadcasts', 'collaboard', 'voip'];

// Columns: name, rights, tools, features, expected paths. The marketplace needs both its feature
// and the administrator's right: the second administrator has both, while the member has only the
// feature and the first administrator only the right.
it.each<[string, string[], string[], string[], string]>([
  ['nobody yet', [], [], [], 'chats cloud'],
  ['somebody who may list users', ['list_users'], [], [], 'chats cloud contacts'],
  ['an administrator without the feature', ['admin_marketplace_access'], [], [], 'chats cloud'],
  [
    'a member where everything is on',
    [],
    everyTool,
    ['marketplace'],
    'chats cloud calendar collaboard conference surveys',
  ],
  [
    'an administrator where everything is on',
    ['admin_marketplace_access', 'create_broadcast_messages'],
    everyTool,
    ['marketplace'],
    'chats cloud marketplace broadcasts calendar collaboard conference surveys',
  ],
])('offers %s the right areas', (_, rights, marketplaceTools, features, offered) => {
  const company = Object.assign(new Company(), { marketplaceTools, features });
  const permissions = new Permissions(rights);
  expect(
    offeredAreas({ company, permissions })
      .map(({ path }) => path)
      .join(' '),
  ).toBe(offered);
});
