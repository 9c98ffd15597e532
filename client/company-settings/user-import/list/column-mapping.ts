import type { CompanyUserAttribute } from '@core/models/people/user-attribute';
import { CsvFields } from '@core/models/people/user-import';

/** What one column holds; without a type the administrator has yet to say. */
export interface ColumnMappingEntry {
  /** The header. */
  name: string;
  type?: CsvFields;
  attribute?: CompanyUserAttribute;
}

/** One entry for each column, in the columns' order. */
export type ColumnMapping = readonly ColumnMappingEntry[];

const { Tag, Firstname, Lastname, Email, Group, Attribute, Ignore } = CsvFields;
const MANDATORY_FIELDS = [Email, Firstname, Lastname];
const MULTIPLE_ALLOWED_FIELDS = [Attribute, Group, Ignore];

/** Parts of headers; the first role that fits wins. */
const possibleNamings: readonly [CsvFields, readonly string[]][] = [
  [Tag, ['id', 'externe', 'external', 'tag']],
  [Firstname, ['vorname', 'firstname']],
  [Lastname, ['nachname', 'name', 'lastname']],
  [Email, ['mail']],
  [Group, ['gruppe']],
];

/**
 * The headers of the client's own exports, in all its languages, and some that are as common. By their parts, "Forename"
 * and "First name" would be last names.
 */
const OWN_HEADERS: readonly [CsvFields, RegExp][] = [
  [Tag, /^(external id|externe id|المعرّف الخارجي)$/],
  [Firstname, /^(forename|first name|vorname|الاسم الأول)$/],
  [Lastname, /^(surname|last name|nachname|اسم العائلة)$/],
  [Email, /^(e-?mail|البريد الإلكتروني)$/],
  [Group, /^(contact groups?|kontaktgruppen?|مجموعة جهات الاتصال|مجموعات جهات الاتصال)$/],
];

/**
 * Columns of the exports that the import has no use for; "Contact groups" joins several names in one cell there. A list
 * counts as an export if it has three of them.
 */
const EXPORT_ONLY = [
  /^(creation date|last login|status|validity|registration key|contact groups|role \d+)$/,
  /^(erstellungsdatum|letzte anmeldung|status|gültigkeit|registrierungsschlüssel|kontaktgruppen|rolle \d+)$/,
  /^(تاريخ الإنشاء|آخر تسجيل دخول|الحالة|الصلاحية|مفتاح التسجيل|مجموعات جهات الاتصال|الدور \d+)$/,
];

export function getMappingSuggest(
  headers: readonly string[],
  attributes: readonly CompanyUserAttribute[],
): ColumnMapping {
  const taken = new Set<CsvFields>();
  const claim = (type: CsvFields) =>
    MULTIPLE_ALLOWED_FIELDS.includes(type) || (!taken.has(type) && !!taken.add(type));
  const names = headers.map((header) => header.trim().toLowerCase());
  const exported = EXPORT_ONLY.find((known) => names.filter((name) => known.test(name)).length >= 3);
  const own = names.map((name) =>
    exported?.test(name) ? Ignore : OWN_HEADERS.find(([type, known]) => known.test(name) && claim(type))?.[0],
  );

  let freeAttributes = attributes;
  return names.map((name, index) => {
    const occurs = (word: string) => name.includes(word.toLowerCase());
    const type =
      own[index] ?? possibleNamings.find(([type, words]) => words.some(occurs) && claim(type))?.[0];
    if (type) return { name: headers[index], type };
    const attribute = freeAttributes.find((free) => occurs(free.name));
    freeAttributes = freeAttributes.filter((free) => !occurs(free.name));
    return attribute ? { name: headers[index], type: Attribute, attribute } : { name: headers[index] };
  });
}

export function errorOfColumn(mapping: ColumnMapping, index: number): 'empty' | 'unique' | undefined {
  const { type, attribute } = mapping[index];
  if (!type) return 'empty';
  if (type !== Attribute && MULTIPLE_ALLOWED_FIELDS.includes(type)) return undefined;
  const first = mapping.findIndex((other) => other.type === type && other.attribute?.id === attribute?.id);
  return first < index ? 'unique' : undefined;
}

export const hasColumn = (mapping: ColumnMapping, type: CsvFields): boolean =>
  mapping.some((column) => column.type === type);

export const hasMandatoryFields = (mapping: ColumnMapping): boolean =>
  MANDATORY_FIELDS.every((type) => hasColumn(mapping, type));

export const isValidMapping = (mapping: ColumnMapping): boolean =>
  hasMandatoryFields(mapping) && mapping.every((_, index) => !errorOfColumn(mapping, index));
