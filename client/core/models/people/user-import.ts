import type { ImportedPersonJson } from '@base/protocol/people';
import { modelOf, text } from '../reading';

/** What an administrator says a column of an import file holds. */
export enum CsvFields {
  Tag = 'tag',
  Firstname = 'firstname',
  Lastname = 'lastname',
  Email = 'email',
  Group = 'group',
  Attribute = 'attribute',
  Ignore = 'ignore',
}

/** A row that the server did not accept. */
export class UserImportProblem extends modelOf<ImportedPersonJson>()({
  tag: text,
  firstName: text,
  lastName: text,
  email: text,
}) {}
