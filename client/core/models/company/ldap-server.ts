import type { DirectoryJson } from '@base/protocol/server';
import { asSent, setting, type Loose } from '../reading';

const SENT_AS = {
  id: 'id',
  schema: 'schema',
  server: 'server',
  port: 'port',
  type: 'server_type',
  readUsername: 'read_username',
  readPassword: 'read_password',
  domainComponent: 'domain_component',
  groupDomainComponent: 'group_dc',
  groupFilter: 'group_filter',
  ldapGroupsSettings: 'ldap_groups_settings',
  encryptChannels: 'encrypt_channels',
  mandatoryGroup: 'mandatory_group',
  useFilterOnUserGroups: 'use_filter_on_user_groups',
  useDescriptionAsName: 'use_description_as_name',
  attributeGroupName: 'attribute_group_name',
  filterAllUsers: 'filter_all_users',
  filterSpecificUser: 'filter_specific_user',
  filterMailAttribute: 'filter_mail_attribute',
  attributeNameGlobalIdentifier: 'attribute_name_global_identifier',
  attributeGrpNameForGrpsChannels: 'attribute_group_name_for_groups_and_channels',
  userMarkedForDeletionAttributeName: 'user_marked_for_deletion_attribute_name',
  userMarkedForDeletionAttributeType: 'user_marked_for_deletion_attribute_type',
  userDeleteMethod: 'user_delete_method',
  active: 'is_active',
  lastConnect: 'last_connect',
  status: 'status',
} satisfies Record<string, keyof DirectoryJson>;

const SWITCHES = ['encryptChannels', 'useFilterOnUserGroups', 'useDescriptionAsName', 'active'] as const;

const jsonText = (value: unknown): string | null => (value === undefined ? null : JSON.stringify(value));

/** An organisation's connection to a directory server. The defaults are those of a new connection. */
export class LdapServer {
  id: number | null = null;
  schema: string | null = '';
  server: string | null = null;
  port: number | string | null = null;
  type: string | null = 'ldap';
  readUsername: string | null = null;
  readPassword: string | null = null;
  domainComponent: string | null = null;
  groupDomainComponent: string | null = null;
  groupFilter: string | null = null;
  /** JSON text, as is `attributeMapping` */
  groupRoles: string | null = null;
  attributeMapping: string | null = null;
  ldapGroupsSettings: string | null = 'no-use';
  encryptChannels: boolean | null = true;
  mandatoryGroup: string | null = null;
  useFilterOnUserGroups: boolean | null = true;
  useDescriptionAsName: boolean | null = true;
  attributeGroupName: string | null = 'cn';
  filterAllUsers: string | null = null;
  filterSpecificUser: string | null = null;
  filterMailAttribute: string | null = null;
  attributeNameGlobalIdentifier: string | null = null;
  attributeGrpNameForGrpsChannels: string | null = null;
  userMarkedForDeletionAttributeName: string | null = null;
  userMarkedForDeletionAttributeType: string | null = '';
  userDeleteMethod: string | null = 'delete';
  active: boolean | null = null;
  lastConnect: number | null = null;
  status: unknown = null;

  deserialize(json: Loose<DirectoryJson>): this {
    Object.assign(this, asSent(SENT_AS, json), {
      groupRoles: jsonText(json.group_roles),
      attributeMapping: jsonText(json.attribute_mapping),
    });
    for (const name of SWITCHES) if (this[name] !== null) this[name] = setting(this[name]);
    return this;
  }
}
