/*
 * Models a role with its permissions, giving a newly made one values of its own until a record is
 * read.
 */
import type { RoleJson } from '@base/protocol/companies';
import { StringUtils } from '@base/text/string-utils';
import { Permissions } from './permissions';
import { flag, integer, integerOrZero, modelOf, text, time } from '../reading';

export class Role extends modelOf<RoleJson>()({
  id: integerOrZero,
  editable: flag,
  companyId: integer,
  global: StringUtils.toBoolean,
  name: text,
  permissions: (sent) => new Permissions(sent),
  time,
}) {
  /**
   * Runs after the base constructor, so a new role starts out editable.
   */
  override editable = true;
  override time = new Date();
}
