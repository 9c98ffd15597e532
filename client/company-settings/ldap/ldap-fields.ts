/*
 * Describes the directory server form as data and converts between a stored server and what the
 * form edits. The tabs list drives both the display and the conversion: draftOf picks the fields
 * to prefill by their kind, so a new entry there also changes how drafts are built. On the way
 * back, groupRolesOf turns the text of the roles box into the value to send.
 */
import type { LdapServer } from '@core/models/company/ldap-server';
import type { RecordField } from '../record-form/record-fields.component';

/**
 * Leaving out deserialize lets a plain object built by spreading satisfy the type.
 */
export type LdapDraft = Omit<LdapServer, 'deserialize'>;

/**
 * TABS prefixes the keys of tab titles and of one heading inside a tab; T prefixes the keys of the
 * fields themselves.
 */
const TABS = 'dashboard.companySettings.ldap.add';
const T = 'dashboard.companySettings.ldap.newModal';

// prettier-ignore
export const tabs: readonly { title: string; fields: RecordField<LdapDraft>[] }[] = [
  {
    title: `${TABS}.basicSettingsTab.title`,
    fields: [
      { key: 'schema', label: `${T}.schema.label`, options: [
        { value: '', text: `${T}.schema.options.0` },
        { value: 'ldap://', text: `${T}.schema.options.1` },
        { value: 'ldaps://', text: `${T}.schema.options.2` },
      ] },
      { key: 'server', label: `${T}.server.label`, hint: `${T}.server.placeholder`, required: true },
      { key: 'port', label: `${T}.port.label`, hint: `${T}.port.placeholder`, required: true, numeric: true },
      { key: 'type', label: `${T}.type.label`, required: true, options: [
        { value: 'ldap', text: `${T}.type.options.0` },
        { value: 'active-directory', text: `${T}.type.options.1` },
      ] },
      { key: 'readUsername', label: `${T}.user.label`, info: `${T}.user.info`, required: true },
      { key: 'readPassword', label: `${T}.password.label`, kind: 'password', required: true },
      { key: 'domainComponent', label: `${T}.dc.label`, hint: `${T}.dc.placeholder`, info: `${T}.dc.info`, required: true },
      { key: 'groupDomainComponent', label: `${T}.group.dc.label`, info: `${T}.group.dc.info` },
      { key: 'filterSpecificUser', label: `${T}.filterSpecificUsers.label`, hint: `${T}.filterSpecificUsers.placeholder`, info: `${T}.filterSpecificUsers.info` },
      { key: 'filterMailAttribute', label: `${T}.filterMailAttribute.label` },
    ],
  },
  {
    title: `${TABS}.advancedSettingsTab.title`,
    fields: [
      { key: 'attributeGroupName', label: `${T}.attributeGroupName.label`, hint: 'cn', info: `${T}.attributeGroupName.info` },
      { key: 'groupFilter', label: `${T}.groupFilter.label`, info: `${T}.groupFilter.info` },
      { key: 'useFilterOnUserGroups', label: `${T}.usefilterOnGroups.label`, kind: 'checkbox', info: `${T}.usefilterOnGroups.info` },
      { key: 'mandatoryGroup', label: `${T}.group.label`, hint: `${T}.group.placeholder`, info: `${T}.mandatoryGroup.info` },
      { key: 'attributeMapping', label: `${T}.attributeMapping.label`, kind: 'lines', hint: `${T}.attributeMapping.placeholder` },
      { key: 'groupRoles', label: `${T}.groupRoles.label`, kind: 'lines', hint: `${T}.groupRoles.placeholder`, info: `${T}.groupRoles.info` },
      { key: 'attributeNameGlobalIdentifier', label: `${T}.attributeNameGlobalIdentifier.label`, hint: `${T}.attributeNameGlobalIdentifier.placeholder` },
      { key: 'ldapGroupsSettings', heading: `${TABS}.advancedSettingsTab.contactGroupChannel.title`, label: `${T}.groupSetting.label`, options: [
        { value: 'no-use', text: `${T}.groupSetting.options.0` },
        { value: 'use', text: `${T}.groupSetting.options.1` },
        { value: 'create-channels', text: `${T}.groupSetting.options.2` },
      ] },
      { key: 'attributeGrpNameForGrpsChannels', label: `${T}.attributeGrpNameForGrpsChannels.label`, hint: `${T}.attributeGrpNameForGrpsChannels.placeholder` },
      { key: 'encryptChannels', label: `${T}.encryptChannel.label`, kind: 'checkbox', info: `${T}.encryptChannel.info` },
    ],
  },
  {
    title: `${TABS}.syncTab.title`,
    fields: [
      { key: 'filterAllUsers', label: `${T}.filterAllUsers.label`, hint: `${T}.filterAllUsers.placeholder`, info: `${T}.filterAllUsers.info` },
      { key: 'userDeleteMethod', label: `${T}.userDeleteMethod.label`, info: `${T}.userDeleteMethod.info`, options: [
        { value: 'delete', text: `${T}.userDeleteMethod.options.1` },
        { value: 'quarantine', text: `${T}.userDeleteMethod.options.2` },
      ] },
      { key: 'userMarkedForDeletionAttributeName', label: `${T}.userDeleteAttributeName.label`, hint: `${T}.userDeleteAttributeName.placeholder`, info: `${T}.userDeleteAttributeName.info` },
      { key: 'userMarkedForDeletionAttributeType', label: `${T}.userDeleteAttributeType.label`, hint: `${T}.userDeleteAttributeType.placeholder`, info: `${T}.userDeleteAttributeType.info`, options: [
        { value: 'isset', text: `${T}.userDeleteAttributeType.options.1` },
        { value: 'timestamp', text: `${T}.userDeleteAttributeType.options.2` },
        { value: 'date', text: `${T}.userDeleteAttributeType.options.3` },
      ] },
    ],
  },
];

/**
 * The fields of all tabs in display order. The form checks required values and names the editable
 * properties from this list, so a field that is missing from the tabs takes part in neither.
 */
export const fields = tabs.flatMap((tab) => tab.fields);

/** A copy for the form: each line of text holds a text, and JSON without content shows as an empty box. */
export function draftOf(server: LdapServer): LdapDraft {
  // Selects the fields edited as one line of text: those without options whose kind is unset or
  // password. So server, port and readPassword are in, while type (options), encryptChannels
  // (checkbox) and groupRoles (lines) are out. An empty text as default would be wrong for a
  // checkbox, and for a choice it might match no option.
  const lines = fields.filter(({ kind, options }) => !options && (!kind || kind === 'password'));
  const { groupRoles, attributeMapping } = server;
  // Later entries win, so the order matters: first the server's own values, then the defaults for
  // text fields, then the two JSON fields. A server name of null becomes an empty text, while port
  // 636 stays 636 because only null and undefined are replaced. Group roles of '[]' or 'null' show
  // as an empty box, and an attribute mapping of 'null' becomes null; other content passes
  // unchanged. The id comes along with the first spread, and groupRolesOf depends on it. The
  // server object is left as it was.
  return {
    ...server,
    ...Object.fromEntries(lines.map(({ key }) => [key, server[key] ?? ''])),
    groupRoles: groupRoles === '[]' || groupRoles === 'null' ? '' : groupRoles,
    attributeMapping: attributeMapping === 'null' ? null : attributeMapping,
  };
}

/** Roles that are left out of an edit would stay as they are, so an empty box says that there are none. */
export function groupRolesOf({ id, groupRoles }: LdapDraft): string | null {
  // Text with content is sent trimmed. A box holding only blanks gives '[]' for a stored server
  // with id 7, but null for a new one, whose id is null and which has no earlier roles to clear.
  return groupRoles?.trim() || (id === null ? null : '[]');
}
