/*
 * Lists, adds and removes the partner servers of an organisation. All three paths start with
 * requirePartners, which checks the right to do so and returns the current list that they work on.
 */
import { audit } from '../audit/audit';
import { requirePermission } from '../company/access';
import { integer, shortText } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';

const SERVER_ADDRESS = /^(https:\/\/)?[a-z\d-]+(\.[a-z\d-]+)+(:\d{1,5})?\/?$/i;
const partner = { company_id: integer, server_url: shortText };

path('/manage/list_federation_servers', { company_id: integer }, (call, { company_id }) => ({
  federation_servers: requirePartners(call, company_id),
}));

path('/manage/add_federation_server', partner, (call, { company_id, server_url: typed }) => {
  const partners = requirePartners(call, company_id);
  const server_url = typed.trim();
  if (!SERVER_ADDRESS.test(server_url)) refuse('invalid_value', 'This is not the address of a server');
  // Compared by host, so another spelling of a known address is refused, though the address is
  // stored as typed apart from outer spaces.
  if (partners.some((known) => hostOf(known.server_url) === hostOf(server_url)))
    refuse('invalid_value', 'This server has been added already');
  const added_on = new Date().toISOString();
  call.state.federationServers.add({ company_id, server_url, added_by: call.user.id, added_on, status: 0 });
  audit(call, company_id, 'companysecurity', 'add_federation_server', { new: server_url });
  return { success: true };
});

path('/manage/remove_federation_server', partner, (call, { company_id, server_url }) => {
  // Removal wants the exact stored text, as the list returns it.
  const record =
    requirePartners(call, company_id).find((known) => known.server_url === server_url) ??
    refuse('invalid_value', 'There is no such partner server');
  call.state.federationServers.delete(record.id);
  audit(call, company_id, 'companysecurity', 'remove_federation_server', { old: server_url });
  return { success: true };
});

/**
 * The permission comes first, so only those who hold it learn whether the organisation is
 * federated.
 */
function requirePartners(call: Call, companyId: number) {
  requirePermission(call, companyId, 'admin_manage_federation_servers');
  if (!call.state.companies.get(companyId)?.features.includes('tolvarin-connect'))
    refuse('no_permission', 'The organisation is not federated');
  return call.state.federationServersByCompany.get(companyId);
}

const hostOf = (address: string) => address.toLowerCase().replace(/^https:\/\/|\/$/g, '');
