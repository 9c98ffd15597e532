import { validateEmail } from '@base/text/email-address';
import type { CompanyUserAttribute } from '@core/models/people/user-attribute';
import { CsvFields } from '@core/models/people/user-import';
import { type ColumnMapping, hasColumn } from './column-mapping';
import { BrokenListError } from './csv-parser';

export const ATTRIBUTE_PREFIX = 'attribute-';
export const GROUP_PREFIX = 'group';

/** One row of a list, flat, so that a table can show it. */
export interface ImportMember {
  tag?: string;
  firstName: string;
  lastName: string;
  email: string;
  [attribute: `attribute-${string}`]: string | undefined;
  [group: `group${number}`]: string | undefined;
}

export interface ImportMemberList {
  members: ImportMember[];
  /** Rows without last name, with a mistyped address, or with more cells than there are columns. */
  leftOut: ImportMember[];
  /** All cells of those rows, as their columns may be shifted. */
  leftOutCells: string[];
  /** What the list has columns for. Everything else about a user stays as it is. */
  hasTagColumn: boolean;
  groupColumns: number;
  attributes: CompanyUserAttribute[];
}

/** The rows are those below the header. Throws when a row in use ends too early. */
export function parseCsvToMembersList(
  rows: readonly (readonly (string | undefined)[])[],
  mapping: ColumnMapping,
): ImportMemberList {
  const columnsOf = (type: CsvFields) => mapping.flatMap((entry, at) => (entry.type === type ? [at] : []));
  const [[tagAt], [firstNameAt], [lastNameAt], [emailAt], groupsAt, attributesAt] = [
    CsvFields.Tag,
    CsvFields.Firstname,
    CsvFields.Lastname,
    CsvFields.Email,
    CsvFields.Group,
    CsvFields.Attribute,
  ].map(columnsOf);
  const list: ImportMemberList = {
    members: [],
    leftOut: [],
    leftOutCells: [],
    hasTagColumn: hasColumn(mapping, CsvFields.Tag),
    groupColumns: groupsAt.length,
    attributes: attributesAt.map((at) => mapping[at].attribute!),
  };
  const leastCells = Math.max(tagAt ?? 0, firstNameAt, emailAt) + 1;
  const isFilled = (cell?: string): cell is string => !!cell?.trim();

  for (const [index, row] of rows.entries()) {
    if (!row.some(isFilled)) continue;
    const trimmed = (at: number) => row[at]?.trim() ?? '';
    const member: ImportMember = {
      tag: trimmed(tagAt) || undefined,
      firstName: trimmed(firstNameAt),
      lastName: trimmed(lastNameAt),
      email: trimmed(emailAt),
    };
    attributesAt.forEach((at, n) => (member[`${ATTRIBUTE_PREFIX}${list.attributes[n].name}`] = row[at]));
    groupsAt.forEach((at, n) => (member[`${GROUP_PREFIX}${n}`] = row[at]));

    const isShifted = row.slice(mapping.length).some(isFilled);
    if (!member.lastName || (member.email && !validateEmail(member.email)) || isShifted) {
      list.leftOut.push(member);
      list.leftOutCells.push(...row.filter(isFilled));
    } else if (row.length < leastCells) throw new BrokenListError(index + 2);
    else list.members.push(member);
  }
  return list;
}

/** The names of a row's contact groups. */
export function groupsOf(member: ImportMember, { groupColumns }: ImportMemberList): string[] {
  const names = new Set<string>();
  for (let n = 0; n < groupColumns; n++) names.add(member[`${GROUP_PREFIX}${n}`]?.trim() ?? '');
  names.delete('');
  return [...names];
}

/** An empty cell is a value, a missing one is not. */
export const attributesOf = (member: ImportMember, { attributes }: ImportMemberList) =>
  attributes.flatMap(({ id, name }) => {
    const value = member[`${ATTRIBUTE_PREFIX}${name}`];
    return value === undefined ? [] : [{ id, name, value }];
  });
