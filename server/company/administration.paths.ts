import type { PermissionName } from '../../client/base/protocol/permissions';
import { validateEmail } from '../../client/base/text/email-address';
import { audit } from '../audit/audit';
import { deleteChannel } from '../channels/delete-channel';
import { unixNow } from '../kernel/clock';
import {
  boolean,
  integer,
  jsonTexts,
  limitedText,
  oneOf,
  optional,
  picture,
  shortText,
} from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { allMembersOf } from '../people/directory';
import { deletePicture, storeDrawing, storePicture } from '../pictures/pictures';
import { hasDomainRule, requirePermission } from './access';
import { tellCompanyChanged } from './events';
import type { CompanyRecord } from './tables';
import { companyView } from './views';

type Company = Readonly<CompanyRecord>;

const FEATURES = ['export-users', 'managed-channels', 'files-e2e', 'tolvarin-connect', 'marketplace'];
const USUAL_LOGO =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><rect width="40" height="40" fill="#2e3650"/><path d="M11 29h18M14 29V12h12v17M18 17h4M18 22h4" fill="none" stroke="#fff" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"/></svg>';
const market = oneOf('PA', 'HLS', 'EH', 'DEF', 'IND', 'EDU', 'other');

function administered(call: Call, companyId: number, permission: PermissionName): Company {
  requirePermission(call, companyId, permission);
  const company = call.state.companies.get(companyId);
  return company && !company.deleted ? company : refuse('no_permission', 'There is no such organisation');
}

function change(call: Call, company: Company, action: string, changes: Partial<CompanyRecord>): void {
  const old = Object.fromEntries(Object.keys(changes).map((key) => [key, company[key as keyof Company]]));
  call.state.companies.update(company, changes);
  audit(call, company.id, 'company', action, { old, new: changes });
  tellCompanyChanged(call, company.id);
}

// Clients name whoever saves in "manager_id". Correcting a name does not make them the organisation's manager.
path(
  '/server/edit_company',
  {
    company_id: integer,
    manager_id: integer,
    name: optional(shortText),
    quota: optional(integer),
    // Left out, there is none.
    max_users: optional(integer),
    online_payment: optional(boolean),
    freemium: optional(boolean),
    domain: optional(limitedText(10_000)),
  },
  (call, { company_id, max_users = null, ...form }) => {
    const company = administered(call, company_id, 'admin_edit_organisation_settings');
    const { quota = company.quota } = form;
    const name =
      (form.name ?? company.name).trim() || refuse('invalid_value', 'The organisation needs a name');
    if (quota !== company.quota) {
      requirePermission(call, company_id, 'admin_edit_organisation_quota');
      if (quota < 0) refuse('invalid_value', 'The quota cannot be negative');
    }
    if (max_users !== company.max_users) {
      requirePermission(call, company_id, 'admin_edit_organisation_userlimit');
      if (max_users !== null && max_users < Math.max(1, allMembersOf(call.state, company_id).length))
        refuse('invalid_value', 'The organisation has more users than this limit');
    }
    const domains = form.domain === undefined ? company.domains : readDomains(call, company, form.domain);
    if (company.domains.length && !domains.length && hasDomainRule(company.settings))
      refuse('invalid_domains', 'Without a domain nobody could register any more');
    change(call, company, 'edit_company', { name, quota, max_users, domains, domain: domains.join(', ') });
    return { company: companyView(call, company, call.user.id) };
  },
);

function readDomains({ state }: Call, company: Company, list: string): string[] {
  const domains = [...new Set(list.toLowerCase().match(/[^\s,]+/g))];
  if (domains.some((domain) => domain.includes('@') || !validateEmail(`someone@${domain}`)))
    refuse('invalid_domains', 'The list holds something that is no domain');
  const added = domains.filter((domain) => !company.domains.includes(domain));
  if (
    state.companies.find((other) => !other.deleted && added.some((domain) => other.domains.includes(domain)))
  )
    refuse('invalid_request', 'A domain belongs to another organisation');
  return domains;
}

/** The word "false" in place of a picture brings back the usual logo. */
path('/server/change_company_image', { company_id: integer, logo: picture }, (call, { company_id, logo }) => {
  const company = administered(call, company_id, 'admin_edit_organisation_settings');
  const logo_url = logo === 'false' ? storeDrawing(call.state, USUAL_LOGO) : storePicture(call.state, logo);
  deletePicture(call.state, company.logo_url);
  change(call, company, 'change_company_image', { logo_url });
  return { company: companyView(call, company, call.user.id) };
});

path('/server/list_company_features', { company_id: integer }, (call, { company_id }) => ({
  company_features: administered(call, company_id, 'admin_view_organisation_settings').features,
}));

path(
  '/server/assign_company_features',
  { company_id: integer, company_features: jsonTexts },
  (call, form) => {
    const company = administered(call, form.company_id, 'admin_edit_company_features');
    const features = [...new Set(form.company_features)];
    if (!features.every((feature) => FEATURES.includes(feature)))
      refuse('invalid_value', 'There is no such feature');
    change(call, company, 'assign_company_features', { features });
    return { company_features: features };
  },
);

path('/manage/get_company_market', { company_id: integer }, (call, { company_id }) => ({
  market: administered(call, company_id, 'admin_edit_company_market').market ?? {
    market: '',
    market_other: '',
  },
}));

path(
  '/manage/set_company_market',
  { company_id: integer, market, market_other: shortText },
  (call, { company_id, ...chosen }) => {
    const company = administered(call, company_id, 'admin_edit_company_market');
    change(call, company, 'set_company_market', { market: chosen });
    return { success: true };
  },
);

/** Memberships end with the organisation; whoever has no other can no longer sign in. */
path('/server/delete_company', { company_id: integer }, (call, { company_id }) => {
  const { state } = call;
  const company = administered(call, company_id, 'admin_delete_organisations');
  if (company === state.companies.find(({ deleted }) => !deleted))
    refuse('invalid_request', 'The first organisation of a server is protected');
  for (const channel of state.channelsByCompany.get(company_id)) deleteChannel(call, channel);
  change(call, company, 'delete_company', { deleted: unixNow() });
  return { success: true };
});
