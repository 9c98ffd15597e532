/*
 * Lets administrators define a company's own user attributes and fill in their values for its
 * members. Definitions sit in the company record's user_attributes list, while values sit in each
 * membership's attributes, keyed by the definition's id. Handlers that change something check the
 * permission, look the records up, write the state and then the audit entry. Both paths that set
 * values go through fillIn, which checks the whole request before it stores anything.
 */
import type { UserAttributeValueJson } from '../../client/base/protocol/people';
import type { PermissionName } from '../../client/base/protocol/permissions';
import { audit } from '../audit/audit';
import { requireAnyPermission, requirePermission } from '../company/access';
import type { CompanyRecord } from '../company/tables';
import { boolean, integer, jsonRecord, limitedText } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { LONGEST_ATTRIBUTE_VALUE, setAttributeValues, type AttributeValue } from './attributes';
import { requireMembershipOf } from './memberships';
import { isSameName } from './names';

type Company = Readonly<CompanyRecord>;
type Attribute = CompanyRecord['user_attributes'][number];

const MOST_ATTRIBUTES = 3;
const DEFINE = 'admin_edit_company_settings';
const FILL_IN = 'admin_rename_users';

const oneAttribute = { company_id: integer, company_user_attribute_id: integer };
const attributeData = { name: limitedText(40), is_visible: boolean };

path('/manage/list_company_user_attributes', { company_id: integer }, (call, { company_id }) => {
  // Either permission is enough here, whereas the paths that change definitions ask for DEFINE
  // alone.
  const { user_attributes } = requireCompany(call, company_id, DEFINE, 'admin_list_users');
  return { company_user_attributes: user_attributes.map((attribute) => ({ ...attribute, company_id })) };
});

path(
  '/manage/create_company_user_attribute',
  { company_id: integer, ...attributeData },
  (call, { company_id, name, is_visible }) => {
    const company = requireCompany(call, company_id, DEFINE);
    const others = company.user_attributes;
    if (others.length >= MOST_ATTRIBUTES) refuse('limit_reached', 'There is no room for another attribute');
    // One above the highest id in use: ids 1 and 3 give 4, and an empty list gives 1 because of
    // the 0. Once the attribute with the highest id is deleted its number is handed out again, so
    // no membership may still hold a value under it.
    const id = Math.max(0, ...others.map((other) => other.id)) + 1;
    const attribute = { id, name: requireFreeName(others, name), is_visible };
    call.state.companies.update(company, { user_attributes: [...others, attribute] });
    audit(call, company_id, 'companysetting', 'create_user_attribute', { new: attribute });
    return { company_user_attribute: { ...attribute, company_id } };
  },
);

path(
  '/manage/edit_company_user_attribute',
  { ...oneAttribute, ...attributeData },
  (call, { company_id, company_user_attribute_id: id, name, is_visible }) => {
    const company = requireCompany(call, company_id, DEFINE);
    const former = requireAttribute(company, id);
    // The attribute itself is left out of the comparison, so it can keep its name while only
    // is_visible changes.
    const others = company.user_attributes.filter((other) => other !== former);
    const attribute = { id, name: requireFreeName(others, name), is_visible };
    // Replaces the entry in place, so the order of the list stays the same.
    const user_attributes = company.user_attributes.map((other) => (other === former ? attribute : other));
    call.state.companies.update(company, { user_attributes });
    audit(call, company_id, 'companysetting', 'edit_user_attribute', { old: former, new: attribute });
    return { company_user_attribute: { ...attribute, company_id } };
  },
);

path('/manage/delete_company_user_attribute', oneAttribute, (call, form) => {
  const { state } = call;
  const company = requireCompany(call, form.company_id, DEFINE);
  const { id, name } = requireAttribute(company, form.company_user_attribute_id);
  // Clears the stored values along with the definition, since create_company_user_attribute can
  // give the same id to a new attribute, which would otherwise show the old texts. Members without
  // a value are passed over.
  for (const membership of state.membershipsByCompany.get(company.id))
    if (id in membership.attributes) setAttributeValues(state, membership, [{ id, value: '' }]);
  state.companies.update(company, {
    user_attributes: company.user_attributes.filter((other) => other.id !== id),
  });
  audit(call, company.id, 'companysetting', 'delete_user_attribute', { old: { id, name } });
  return { success: true };
});

path('/manage/list_user_attributes', { company_id: integer, user_id: integer }, (call, form) => {
  const { user_attributes } = requireCompany(call, form.company_id, 'admin_list_users');
  const { attributes } = requireMembershipOf(call.state, form.company_id, form.user_id);
  // Gives one row per defined attribute, with an empty text where the member has no value. The
  // form adds company_id and user_id to the row.
  return {
    user_attributes: user_attributes.map((attribute): UserAttributeValueJson => ({
      ...attribute,
      ...form,
      company_user_attribute_id: attribute.id,
      value: attributes[attribute.id] ?? '',
    })),
  };
});

path(
  '/manage/set_user_attribute_value',
  { ...oneAttribute, user_id: integer, value: limitedText(LONGEST_ATTRIBUTE_VALUE) },
  (call, { company_id, company_user_attribute_id: id, user_id, value }) =>
    fillIn(call, company_id, { [user_id]: [{ id, value }] }),
);

path(
  '/manage/set_users_attributes_values',
  { company_id: integer, users_attributes_values: jsonRecord },
  (call, form) => fillIn(call, form.company_id, form.users_attributes_values),
);

/** Stores the values of all these users, or of none. */
function fillIn(call: Call, companyId: number, valuesByUser: Record<string, unknown>) {
  const { state } = call;
  requirePermission(call, companyId, FILL_IN);
  const company = state.companies.get(companyId)!;
  // Everything is checked while this list is built, and refuse ends the request, so a bad id or
  // unknown user in the last entry leaves the earlier users untouched. User ids arrive as object
  // keys, hence as strings, and are turned into numbers.
  const changes = Object.entries(valuesByUser).map(([userId, values]) => {
    if (!Array.isArray(values) || !values.every(isAttributeValue))
      return refuse(
        'invalid_parameters',
        `A value has an id and up to ${LONGEST_ATTRIBUTE_VALUE} characters`,
      );
    for (const { id } of values) requireAttribute(company, id);
    return { membership: requireMembershipOf(state, companyId, Number(userId)), values };
  });
  for (const { membership, values } of changes) setAttributeValues(state, membership, values);
  audit(call, companyId, 'useraccount', 'set_attribute_values', { new: valuesByUser });
  return { success: true };
}

/**
 * A null entry is read as an empty object and fails the type test instead of throwing. 80
 * characters pass, 81 do not.
 */
function isAttributeValue(sent: unknown): sent is AttributeValue {
  const { id, value } = (sent ?? {}) as Partial<AttributeValue>;
  return typeof id === 'number' && typeof value === 'string' && value.length <= LONGEST_ATTRIBUTE_VALUE;
}

function requireCompany(call: Call, companyId: number, ...permissions: PermissionName[]): Company {
  requireAnyPermission(call, companyId, ...permissions);
  return call.state.companies.get(companyId)!;
}

const requireAttribute = (company: Company, id: number): Attribute =>
  company.user_attributes.find((attribute) => attribute.id === id) ??
  refuse('invalid_value', 'There is no such attribute');

/**
 * Returns the name without outer spaces; a name of nothing but spaces is refused like one that is
 * taken.
 */
const requireFreeName = (others: readonly Attribute[], name: string): string =>
  name.trim() && !others.some((other) => isSameName(other.name, name))
    ? name.trim()
    : refuse('invalid_request', 'The attribute needs a name of its own');
