import type { UserAttributeJson, UserAttributeValueJson } from '@base/protocol/people';
import { integerOr, setting, text, type Loose } from '../reading';

export const userAttributeMaxLength = 80;

/** An attribute that an organisation defines for its users. */
export class CompanyUserAttribute {
  id = 0;
  companyId = 0;
  name = '';
  isVisible = false;

  deserialize(json: Loose<UserAttributeJson>): this {
    this.id = integerOr(json.id, 0);
    this.companyId = integerOr(json.company_id, 0);
    this.name = text(json.name);
    this.isVisible = setting(json.is_visible);
    return this;
  }
}

/** One user's value of such an attribute; `id` is the attribute's. */
export class UserAttributeValue extends CompanyUserAttribute {
  userId = 0;
  value = '';

  override deserialize(json: Loose<UserAttributeValueJson>): this {
    super.deserialize(json);
    this.id = integerOr(json.company_user_attribute_id, 0);
    this.userId = integerOr(json.user_id, 0);
    this.value = text(json.value);
    return this;
  }
}
