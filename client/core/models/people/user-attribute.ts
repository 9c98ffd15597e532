import type { UserAttributeJson, UserAttributeValueJson } from '@base/protocol/people';
import { integerOrZero, modelOf, setting, text } from '../reading';

export const userAttributeMaxLength = 80;

const ATTRIBUTE = { companyId: integerOrZero, name: text, isVisible: setting };

/** An attribute that an organisation defines for its users. */
export class CompanyUserAttribute extends modelOf<UserAttributeJson>()({ id: integerOrZero, ...ATTRIBUTE }) {}

/** One user's value of such an attribute; `id` is the attribute's. */
export class UserAttributeValue extends modelOf<UserAttributeValueJson>()({
  ...ATTRIBUTE,
  id: ['company_user_attribute_id', integerOrZero],
  userId: integerOrZero,
  value: text,
}) {}
