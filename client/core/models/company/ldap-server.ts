/*
 * Turns a directory server's record into a model in which an on-off setting can also be null, so
 * "not said" stays apart from "off". Most values pass through as sent, while two structured ones
 * are kept as JSON text. A new instance starts with the values set in the class body.
 */
import type { DirectoryJson } from '@base/protocol/server';
import { asSent, modelOf, setting, type Json } from '../reading';

/**
 * The null check has to come before `setting`, which would otherwise have to answer yes or no for
 * a value that says neither.
 */
const settingOrNone = (sent: Json): boolean | null => (asSent(sent) === null ? null : setting(sent));

/**
 * Only undefined becomes null here: a sent null turns into the text "null", and a plain string
 * gains quotation marks.
 */
const jsonText = (sent: unknown): string | null => (sent === undefined ? null : JSON.stringify(sent));

/** An organisation's connection to a directory server. */
export class LdapServer extends modelOf<DirectoryJson>()({
  id: asSent<number>,
  schema: asSent<string>,
  server: asSent<string>,
  port: asSent<number | string>,
  type: ['server_type', asSent<string>],
  readUsername: asSent<string>,
  readPassword: asSent<string>,
  domainComponent: asSent<string>,
  groupDomainComponent: ['group_dc', asSent<string>],
  groupFilter: asSent<string>,
  /** JSON text, as is `attributeMapping` */
  groupRoles: jsonText,
  attributeMapping: jsonText,
  ldapGroupsSettings: asSent<string>,
  encryptChannels: settingOrNone,
  mandatoryGroup: asSent<string>,
  useFilterOnUserGroups: settingOrNone,
  useDescriptionAsName: settingOrNone,
  attributeGroupName: asSent<string>,
  filterAllUsers: asSent<string>,
  filterSpecificUser: asSent<string>,
  filterMailAttribute: asSent<string>,
  attributeNameGlobalIdentifier: asSent<string>,
  attributeGrpNameForGrpsChannels: ['attribute_group_name_for_groups_and_channels', asSent<string>],
  userMarkedForDeletionAttributeName: asSent<string>,
  userMarkedForDeletionAttributeType: asSent<string>,
  userDeleteMethod: asSent<string>,
  active: ['is_active', settingOrNone],
  lastConnect: asSent<number>,
  status: asSent<unknown>,
}) {
  // Of a new connection.
  override schema: string | null = '';
  /**
   * Field initialisers run after the base constructor, so these values replace whatever it has put
   * there.
   */
  override type: string | null = 'ldap';
  override ldapGroupsSettings: string | null = 'no-use';
  /**
   * The type still admits null, because `settingOrNone` can yield it for a record.
   */
  override encryptChannels: boolean | null = true;
  override useFilterOnUserGroups: boolean | null = true;
  override useDescriptionAsName: boolean | null = true;
  override attributeGroupName: string | null = 'cn';
  override userMarkedForDeletionAttributeType: string | null = '';
  override userDeleteMethod: string | null = 'delete';
}
