/*
 * Makes the column definitions under which a table shows imported people. The keys are property
 * names of the member rows, so they must be formed exactly as the parsing of a list forms them.
 */
import type { SimpleColumn } from '@kit/table/simple-table.component';
import type { TranslateService } from '@ngx-translate/core';
import { ATTRIBUTE_PREFIX, GROUP_PREFIX, type ImportMemberList } from './member-list';

/** The columns in which people are shown: four fixed ones, and with a list its attributes and groups. */
export function importColumns(translations: TranslateService, list?: ImportMemberList): SimpleColumn[] {
  const title = (name: 'externId' | 'firstName' | 'name' | 'email' | 'contactGroup') =>
    translations.instant(`dashboard.companySettings.user.wizard.importList.${name}`) as string;
  // A list with two group columns ends in group0 and group1, both under the same heading.
  return [
    { key: 'tag', val: title('externId') },
    { key: 'firstName', val: title('firstName') },
    { key: 'lastName', val: title('name') },
    { key: 'email', val: title('email') },
    ...(list?.attributes ?? []).map(({ name }) => ({ key: ATTRIBUTE_PREFIX + name, val: name })),
    ...Array.from({ length: list?.groupColumns ?? 0 }, (_, n) => ({
      key: GROUP_PREFIX + n,
      val: title('contactGroup'),
    })),
  ];
}
