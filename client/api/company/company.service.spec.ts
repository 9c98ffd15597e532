/*
 * Checks what CompanyService and PermissionsService send, and how CompanyService treats unusual
 * answers and input. Two tables pair a call with the path and the form expected for it, and the
 * fixtures at the top are shared between their rows. The tests at the end use an ApiHarness
 * directly: they queue answers where the content matters, run a call, and look at its result or at
 * the requests recorded in sent.
 */
import { CompanyFeaturesEnum } from '@base/protocol/companies';
import { LdapServer } from '@core/models/company/ldap-server';
import { Permissions } from '@core/models/company/permissions';
import { Role } from '@core/models/company/role';
import { BackupJob } from '@core/models/server/server-administration';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { EmailTemplateId } from './company-records';
import { CompanyService } from './company.service';
import { PermissionsService } from './permissions.service';
import { ApiHarness, testCalls } from '../testing/api-harness';

/**
 * Methods take numbers, but the expected forms hold text, so the id 3 shows up as '3'.
 */
const company = { company_id: '3' };
const server = { ...company, server_id: '8' };

/**
 * The group roles are a lone record on purpose of the form below, which expects them inside a
 * list. The attribute mapping is JSON as well but must arrive unchanged.
 */
const directory = Object.assign(new LdapServer(), {
  server: 'dir.test',
  port: 636,
  readUsername: 'reader',
  readPassword: 'r',
  domainComponent: 'dc=test',
  groupRoles: '{"group":"Storm","role":2}',
  attributeMapping: '{"room":9}',
});
/**
 * Values that the fixture does not set, such as type 'ldap' or attribute_group_name 'cn', come
 * from a new LdapServer. Changing a default in that model therefore breaks the rows for adding and
 * editing. The address is missing here because the two paths name it differently; each row adds
 * it.
 */
const directoryForm = {
  port: '636',
  read_user_name: 'reader',
  read_password: 'r',
  type: 'ldap',
  dc: 'dc=test',
  ldap_groups_settings: 'no-use',
  group_roles: '[{"group":"Storm","role":2}]',
  encrypt_channels: 'true',
  use_filter_on_user_groups: 'true',
  use_description_as_name: 'true',
  user_marked_for_deletion_attribute_type: '',
  schema: '',
  attribute_group_name: 'cn',
  user_delete_method: 'delete',
  attribute_mapping: '{"room":9}',
};

/**
 * The schedule parts are text already, while the port and the number of kept backups are numbers
 * that the form has to turn into text.
 */
const backup = Object.assign(new BackupJob(), {
  id: 6,
  type: 'full',
  description: 'Nightly',
  cronMinute: '0',
  cronHour: '3',
  cronDayOfMonth: '*',
  cronMonth: '*',
  cronDayOfWeek: '1',
  target: '/backups',
  targetProtocol: 'smb',
  targetServer: 'nas.test',
  targetPort: 445,
  targetUsername: 'writer',
  targetPassword: 'w',
  targetDomain: 'test',
  filename: 'backup',
  keepMaxOldBackups: 7,
});
/**
 * The id 6 is absent: the row for adding expects exactly these fields, and the row for editing
 * adds backup_id.
 */
const backupForm = {
  type: 'full',
  description: 'Nightly',
  minute: '0',
  hour: '3',
  day: '*',
  month: '*',
  weekday: '1',
  target: '/backups',
  target_protocol: 'smb',
  target_server: 'nas.test',
  target_port: '445',
  target_username: 'writer',
  target_password: 'w',
  target_domain: 'test',
  filename: 'backup',
  max_keep_old_backups: '7',
};

// Each row holds the call, its path and its form; a name with extra words covers a second case of
// the same method. The cache row shows that false is sent as text, whereas leaving the argument
// out sends no field. For addCompany, quota and logo are supplied by the service. In analytics,
// dates become whole seconds rounded down: 1700000000900 ms gives 1700000000, where ordinary
// rounding would give one more. A null organisation there leaves company_id out, as a null
// maxUsers leaves out its field in edit.
testCalls(CompanyService, {
  companyMember: [(s) => s.companyMember(), '/company/member', {}],
  'companyMember from the cache': [(s) => s.companyMember(false), '/company/member', { no_cache: 'false' }],
  info: [(s) => s.info(3), '/company/details', company],
  getCompanies: [(s) => s.getCompanies(), '/manage/list_companies', {}],
  addCompany: [
    (s) => s.addCompany('Nord', 5),
    '/server/add_company',
    { name: 'Nord', manager_id: '5', quota: '1024000', logo: '' },
  ],
  edit: [
    (s) =>
      s.edit(3, {
        managerId: 5,
        name: 'Nord',
        quota: 2048,
        maxUsers: null,
        onlinePayment: false,
        freemium: true,
        domain: 'nord.test',
      }),
    '/server/edit_company',
    {
      ...company,
      manager_id: '5',
      name: 'Nord',
      quota: '2048',
      online_payment: 'false',
      freemium: 'true',
      domain: 'nord.test',
    },
  ],
  deleteCompany: [(s) => s.deleteCompany(3), '/server/delete_company', company],
  changeLogo: [(s) => s.changeLogo(3, 'AA=='), '/server/change_company_image', { ...company, logo: 'AA==' }],
  'changeLogo to the usual one': [
    (s) => s.changeLogo(3, false),
    '/server/change_company_image',
    { ...company, logo: 'false' },
  ],
  quitCompany: [(s) => s.quitCompany(3), '/company/quit', company],
  listCompanyFeatures: [(s) => s.listCompanyFeatures(3), '/server/list_company_features', company],
  assignCompanyFeatures: [
    (s) => s.assignCompanyFeatures(3, [CompanyFeaturesEnum.Marketplace]),
    '/server/assign_company_features',
    { ...company, company_features: '["marketplace"]' },
  ],
  setCompanyMarket: [
    (s) => s.setCompanyMarket(3, 'EDU'),
    '/manage/set_company_market',
    { ...company, market: 'EDU', market_other: '' },
  ],
  getCompanyMarket: [(s) => s.getCompanyMarket(3), '/manage/get_company_market', company],
  getConnectedCompanies: [(s) => s.getConnectedCompanies(3), '/manage/list_connected_companies', company],
  addCompanyConnection: [
    (s) => s.addCompanyConnection(3, 4),
    '/manage/add_company_connection',
    { ...company, foreign_company_id: '4' },
  ],
  deleteCompanyConnection: [
    (s) => s.deleteCompanyConnection(3, 4),
    '/manage/delete_company_connection',
    { ...company, foreign_company_id: '4' },
  ],

  getSettings: [(s) => s.getSettings(3), '/company/settings', company],
  saveSetting: [
    (s) => s.saveSetting(3, 'ttl_server_content', 30),
    '/manage/setSettingsKey',
    { ...company, settings_key: 'ttl_server_content', settings_value: '30' },
  ],
  createStatus: [
    (s) => s.createStatus(3, 'Away', false),
    '/manage/create_status',
    { ...company, name: 'Away', notifications: 'false' },
  ],
  deleteStatus: [(s) => s.deleteStatus(3, 2), '/manage/delete_status', { ...company, status_id: '2' }],
  getEmailTemplates: [(s) => s.getEmailTemplates(3), '/server/get_email_templates', company],
  restoreEmailTemplate: [
    (s) => s.restoreEmailTemplate(3, EmailTemplateId.AuthRequest),
    '/server/restore_email_template',
    { ...company, name: 'auth_request' },
  ],
  storeEmailTemplate: [
    (s) => s.storeEmailTemplate(3, EmailTemplateId.AuthRequest, '<p>+</p>'),
    '/server/store_email_template',
    { ...company, name: 'auth_request', content: '<p>+</p>' },
  ],
  analytics: [
    (s) => s.analytics('day', new Date(1000), new Date(1_700_000_000_900), 3),
    '/server/analytics',
    { ...company, timespan: 'day', begin: '1', end: '1700000000' },
  ],
  'analytics of the server': [
    (s) => s.analytics('month', new Date(1000), new Date(2000), null),
    '/server/analytics',
    { timespan: 'month', begin: '1', end: '2' },
  ],

  getLDAPs: [(s) => s.getLDAPs(3), '/connections/servers', company],
  addLdap: [
    (s) => s.addLdap(3, directory),
    '/connections/add',
    { ...company, host: 'dir.test', ...directoryForm },
  ],
  editLdap: [
    (s) => s.editLdap(3, 8, directory),
    '/connections/edit',
    { ...server, server: 'dir.test', ...directoryForm },
  ],
  deleteLdap: [(s) => s.deleteLdap(3, 8), '/connections/delete', server],
  activateLdapServer: [(s) => s.activateLdapServer(3, 8), '/connections/activateserver', server],
  deactivateLdapServer: [(s) => s.deactivateLdapServer(3, 8), '/connections/deactivateserver', server],
  simulateLogin: [
    (s) => s.simulateLogin(3, 8, 'ada@example.com'),
    '/connections/simulate_login',
    { ...server, email: 'ada@example.com' },
  ],
  getBackupJobs: [(s) => s.getBackupJobs(), '/server/list_backup', {}],
  addBackup: [(s) => s.addBackup(backup), '/server/add_backup', backupForm],
  editBackup: [(s) => s.editBackup(backup), '/server/edit_backup', { backup_id: '6', ...backupForm }],
  deleteBackup: [(s) => s.deleteBackup(6), '/server/delete_backup', { backup_id: '6' }],
});

/**
 * The order differs from the one expected in the form, where create_channels comes first. The
 * third name must come through as well, so that saving a role does not lose it.
 */
const granted = new Permissions(['admin_list_users', 'create_channels', 'from_a_newer_server']);
/**
 * Shared by creating and editing, which differ only in role_id. Note that isGlobal is spelled in
 * camel case, unlike its neighbours.
 */
const roleForm = {
  ...company,
  name: 'Desk',
  permissions: '["create_channels","admin_list_users","from_a_newer_server"]',
  isGlobal: 'false',
};
/**
 * Both ids are needed: delete is given nothing but the role and takes the organisation from it.
 */
const role = new Role().deserialize({ id: 2, company_id: 3 });
const users = [new User().deserialize({ id: 5 })];

// Users go out as a JSON list of their ids, '[5]', not as records, and these two calls name the
// role without its organisation.
testCalls(PermissionsService, {
  get: [(s) => s.get(3), '/permissions/get', company],
  create: [(s) => s.create(3, 'Desk', granted, false), '/permissions/create', roleForm],
  edit: [(s) => s.edit(3, 2, 'Desk', granted, false), '/permissions/edit', { ...roleForm, role_id: '2' }],
  delete: [(s) => s.delete(role), '/permissions/delete', { ...company, role_id: '2' }],
  addUsers: [(s) => s.addUsers(users, role), '/permissions/add_users', { users: '[5]', role_id: '2' }],
  removeUsers: [
    (s) => s.removeUsers(users, role),
    '/permissions/remove_users',
    { users: '[5]', role_id: '2' },
  ],
});

describe('CompanyService', () => {
  it('believes only an empty list that the user belongs to no organisation', async () => {
    // In turn: the list is missing, is an object, holds null, and holds a record without any data.
    // None of these may pass for an empty list, since that would end the user's session.
    const broken = [{}, { companies: {} }, { companies: [null] }, { companies: [{}] }];
    const harness = new ApiHarness().answer('/company/member', ...broken, { companies: [] });
    const service = harness.inject(CompanyService);
    // The loop variable only counts. Each call uses up one queued answer, so the call after the
    // loop gets the empty list.
    for (const _ of broken) expect(await harness.result(service.companyMember())).toBeInstanceOf(ApiError);
    expect(await harness.result(service.companyMember())).toEqual([]);
  });

  it('lets the maker of an organisation do everything there', async () => {
    // The answer mentions no permissions, so the ones expected below have to be added by the
    // service.
    const harness = new ApiHarness().answer('/server/add_company', { company: { id: 4, name: 'Nord' } });
    expect(await harness.result(harness.inject(CompanyService).addCompany('Nord', 5))).toMatchObject({
      id: 4,
      hasAdminPermission: true,
      permissions: { createChannels: true, adminEditBackups: true },
    });
  });

  // Each row gives the typed text and the value expected in the form. undefined means that the
  // request goes out without the field, while 'not sent at all' is a marker for no request. In the
  // third row the space after the comma disappears, because the text is parsed and written anew.
  // The last row is JSON that breaks off.
  it.each([
    ['', undefined],
    ['null', undefined],
    ['[{"role":2}, {"role":3}]', '[{"role":2},{"role":3}]'],
    ['"Storm"', 'Storm'],
    ['{"role":', 'not sent at all'],
  ])('takes the group roles %s', async (groupRoles, sent) => {
    // No answer is queued, yet the calls that go out are expected to yield true.
    const harness = new ApiHarness();
    const result = await harness.result(
      harness.inject(CompanyService).addLdap(3, Object.assign(new LdapServer(), { groupRoles })),
    );
    // Both checks are needed: an ApiError alone could also come from a request that failed, and
    // only the empty record of requests shows that the text was refused beforehand.
    if (sent === 'not sent at all') {
      expect(result).toBeInstanceOf(ApiError);
      expect(harness.sent).toEqual([]);
    } else {
      expect(result).toBe(true);
      // Reading a missing key gives undefined, so this one comparison also covers the rows where
      // the field must be absent.
      expect(harness.sent[0].form['group_roles']).toBe(sent);
    }
  });
});
