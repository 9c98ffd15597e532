import type { CompanyJson, CompanySettingsJson, RoleJson } from '../../client/base/protocol/companies';
import { memberId, placeOf } from '../chats/tables';
import type { State } from '../kernel/state';
import type { Viewer } from '../people/views';
import { pictureUrl } from '../pictures/pictures';
import { permissionsOf, type CompanyRecord } from './tables';

/** An organisation as its member sees it, with what they may do there. */
export function companyView(viewer: Viewer, company: Readonly<CompanyRecord>, userId: number): CompanyJson {
  const { state } = viewer;
  const { settings: _settings, statuses: _statuses, user_attributes: _attributes, ...rest } = company;
  const { market: _market, ...record } = rest;
  const members = state.membershipsByCompany.get(company.id);
  const membership = members.find(({ user_id }) => user_id === userId);
  return {
    ...record,
    logo_url: pictureUrl(viewer, company.logo_url),
    // A map server named by a path alone is this server, under whatever address it was asked.
    maps: company.maps.map((map) => ({ ...map, server: pictureUrl(viewer, map.server) })),
    settings: settingsView(company),
    users: {
      active: members.filter(({ user_id }) => state.users.get(user_id)?.active).length,
      created: members.length,
    },
    unread_messages: unreadIn(state, company.id, userId),
    time_joined: membership?.time_joined ?? null,
    membership_expiry: membership?.membership_expiry ?? null,
    roles: rolesOf(state, membership?.role_ids ?? []),
    permission: [...permissionsOf(state, userId, company.id)],
  };
}

/** What the user has not read in the organisation's channels. */
const unreadIn = (state: State, companyId: number, userId: number): number =>
  state.channelsByCompany
    .get(companyId)
    .reduce((sum, { id }) => sum + state.unreadByMember.count(memberId(placeOf('channel', id), userId)), 0);

export const settingsView = (company: Readonly<CompanyRecord>): Partial<CompanySettingsJson> => ({
  ...company.settings,
  company_id: company.id,
  status: company.statuses,
});

export const rolesOf = (state: State, ids: readonly number[]): Readonly<RoleJson>[] =>
  ids.flatMap((id) => state.roles.get(id) ?? []);
