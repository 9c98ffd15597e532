import type { RoleJson } from '@base/protocol/companies';
import { StringUtils } from '@base/text/string-utils';
import { Permissions } from './permissions';
import { flag, integer, integerOr, text, time, type Loose } from '../reading';

export class Role {
  id = 0;
  editable = true;
  companyId: number | null = null;
  global = false;
  name = '';
  permissions = new Permissions();
  time = new Date();

  deserialize(json: Loose<RoleJson>): this {
    if (!json) return this;
    this.id = integerOr(json.id, 0);
    this.editable = flag(json.editable);
    this.companyId = integer(json.company_id);
    this.global = StringUtils.toBoolean(json.global);
    this.name = text(json.name);
    this.permissions = new Permissions(json.permissions);
    this.time = time(json.time);
    return this;
  }
}
