/*
 * Keeps the settings of an organisation's directory servers: listing, adding, editing, switching
 * on or off, deleting and a simulated login. Nothing here contacts a directory, so saved settings
 * always get the status UNREACHED. Paths that name an existing server go through requireDirectory,
 * which checks permission and ownership together. Both forms pass through readSettings, which
 * turns their fields into the stored shape. Each change is written to the audit log after it is
 * made.
 */
import type { DirectoryJson } from '../../client/base/protocol/server';
import { audit } from '../audit/audit';
import { requirePermission } from '../company/access';
import {
  boolean,
  integer,
  json,
  limitedText,
  oneOf,
  optional,
  shortText,
  type Values,
} from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { withoutPassword } from '../kernel/unused-password';
import type { DirectoryRecord } from './tables';

/**
 * Needed for every change and for the simulated login; the list asks for a viewing permission
 * instead.
 */
const EDIT = 'admin_edit_ldap_settings';
const line = optional(limitedText(2000));
/** This server connects to no directory, so it must not call one healthy. */
const UNREACHED = 'connection_failed';
/**
 * What picks out one server: its id alone is not enough, the organisation must match too.
 */
const place = { company_id: integer, server_id: integer };

/**
 * Shared by the add and edit forms, which differ only in calling the server `host` or `server`.
 * The port comes as text and is checked in readSettings.
 */
const settingFields = {
  port: shortText,
  read_user_name: shortText,
  read_password: shortText,
  type: oneOf('ldap', 'active-directory'),
  dc: shortText,
  schema: optional(oneOf('', 'ldap://', 'ldaps://')),
  ldap_groups_settings: optional(oneOf('no-use', 'use', 'create-channels')),
  user_delete_method: optional(oneOf('delete', 'quarantine')),
  user_marked_for_deletion_attribute_type: optional(oneOf('', 'isset', 'timestamp', 'date')),
  encrypt_channels: optional(boolean),
  use_filter_on_user_groups: optional(boolean),
  use_description_as_name: optional(boolean),
  group_roles: optional(json('a JSON list', Array.isArray)),
  attribute_mapping: optional(limitedText(20_000)),
  group_dc: line,
  group_filter: line,
  mandatory_group: line,
  filter_all_users: line,
  filter_specific_user: line,
  filter_mail_attribute: line,
  user_marked_for_deletion_attribute_name: line,
  attribute_group_name: line,
  attribute_name_global_identifier: line,
  attribute_group_name_for_groups_and_channels: line,
};

path('/connections/servers', { company_id: integer }, (call, { company_id }) => {
  requirePermission(call, company_id, 'admin_view_ldap_settings');
  const records = call.state.directoriesByCompany.get(company_id);
  // The nested settings are flattened into one object. The record is spread last, so its own
  // fields win over a setting of the same name.
  return { servers: records.map(({ settings, ...record }): DirectoryJson => ({ ...settings, ...record })) };
});

path(
  '/connections/add',
  { company_id: integer, host: shortText, ...settingFields },
  (call, { company_id, host, ...form }) => {
    requirePermission(call, company_id, EDIT);
    // This refuses bad input before anything is stored or logged.
    const settings = readSettings(host, form);
    const record = { company_id, is_active: true, status: UNREACHED, last_connect: null, settings };
    const { id } = call.state.directories.add(record);
    audit(call, company_id, 'companysecurity', 'add_ldap_server', {
      params: { server_id: id },
      new: settings,
    });
    return { success: true };
  },
);

path(
  '/connections/edit',
  { ...place, server: shortText, ...settingFields },
  (call, { company_id, server_id, server, ...form }) => {
    const record = requireDirectory(call, company_id, server_id);
    // The old settings are taken before the update, because the audit entry shows both. The form
    // replaces them whole: an optional field left out is not carried over from before.
    const [old, settings] = [record.settings, readSettings(server, form)];
    // A status belongs to the settings it was found with, so it is reset; is_active and
    // last_connect stay as they were.
    call.state.directories.update(record, { settings, status: UNREACHED });
    audit(call, company_id, 'companysecurity', 'edit_ldap_server', {
      params: { server_id },
      old,
      new: settings,
    });
    return { success: true };
  },
);

path('/connections/delete', place, (call, { company_id, server_id }) => {
  // Read before the deletion, so that the audit entry can still say what was removed.
  const { settings } = requireDirectory(call, company_id, server_id);
  call.state.directories.delete(server_id);
  audit(call, company_id, 'companysecurity', 'delete_ldap_server', { params: { server_id }, old: settings });
  return { success: true };
});

// Makes two paths, /connections/activateserver and /connections/deactivateserver, and the verb
// also names the audit entry, such as "activate_ldap_server".
for (const [verb, is_active] of [
  ['activate', true],
  ['deactivate', false],
] as const)
  path(`/connections/${verb}server`, place, (call, { company_id, server_id }) => {
    const record = requireDirectory(call, company_id, server_id);
    call.state.directories.update(record, { is_active });
    // The address is logged beside the id, so the entry stays readable after the server is
    // deleted.
    const params = { server_id, server: record.settings.server };
    audit(call, company_id, 'companysecurity', `${verb}_ldap_server`, { params });
    return { success: true };
  });

// Describes what a login would do and changes nothing, yet it needs the editing permission because
// it goes through requireDirectory.
path(
  '/connections/simulate_login',
  { ...place, email: optional(shortText) },
  (call, { company_id, server_id, email }) => {
    const { server, domain_component } = requireDirectory(call, company_id, server_id).settings;
    // Each step is depth, type and text. A missing e-mail address becomes an error step rather
    // than a refusal.
    const steps = [
      [0, 'info', `Simulating a login at ${server}`],
      email
        ? [1, 'info', `${email} would be searched below ${domain_component}`]
        : [1, 'error', 'No e-mail address was given'],
      [1, 'warn', 'This server does not connect to directories: no account was looked up'],
    ];
    return { simulation_details: steps.map(([depth, type, text]) => ({ depth, type, text })) };
  },
);

/**
 * Permission is checked for the organisation that the caller names, so the record must then belong
 * to that same one. An unknown id and the id of another organisation's server get the same
 * refusal.
 */
function requireDirectory(call: Call, companyId: number, id: number): Readonly<DirectoryRecord> {
  requirePermission(call, companyId, EDIT);
  const record = call.state.directories.get(id);
  return record?.company_id === companyId
    ? record
    : refuse('invalid_value', 'There is no such directory server');
}

/**
 * Renames form fields to their stored names, for instance dc to domain_component. What needs no
 * change passes through in rest.
 */
function readSettings(server: string, form: Values<typeof settingFields>): DirectoryRecord['settings'] {
  const {
    port,
    read_user_name,
    read_password,
    type,
    dc,
    group_roles = [],
    attribute_mapping,
    ...rest
  } = form;
  // Spaces alone count as empty. This applies to editing too, so the password has to be sent each
  // time.
  if (![server, read_user_name, read_password, dc].every((value) => value.trim()))
    refuse('missing_values', 'Server, read user, password and domain component are needed');
  // The pattern keeps out what Number would accept, such as "1e3" or "6.5". "636" passes; "0" and
  // "70000" have the right form but fail the range.
  if (!/^\d{1,5}$/.test(port) || Number(port) < 1 || Number(port) > 65_535)
    refuse('invalid_value', 'The port must be a number from 1 to 65535');
  // Only the server address is stored trimmed. An attribute mapping that is empty or left out
  // becomes null, any other is read as JSON.
  return {
    ...rest,
    server: server.trim(),
    port: Number(port),
    server_type: type,
    domain_component: dc,
    read_username: read_user_name,
    read_password: withoutPassword(read_password),
    group_roles,
    attribute_mapping: attribute_mapping ? json().read(attribute_mapping, 'attribute_mapping') : null,
  };
}
