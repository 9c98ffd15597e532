import type { ImportedPersonJson } from '@base/protocol/people';
import { text, type Loose } from '../reading';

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
export class UserImportProblem {
  tag = '';
  firstName = '';
  lastName = '';
  email = '';

  deserialize(json: Loose<ImportedPersonJson>): this {
    this.tag = text(json.tag);
    this.firstName = text(json.first_name);
    this.lastName = text(json.last_name);
    this.email = text(json.email);
    return this;
  }
}
