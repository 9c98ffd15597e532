/*
 * Gives the first organisation the federation feature and three partner servers, added at
 * different times.
 */
import dayjs from 'dayjs';
import type { Demo } from '../demo/demo';

export function addPartnerServers({ state }: Demo): void {
  const [company] = state.companies.all();
  // Without this feature the federation paths refuse every request. The Set keeps it from being
  // listed twice.
  state.companies.update(company, { features: [...new Set([...company.features, 'tolvarin-connect'])] });
  // The last row has status 0, like a partner just added through the path.
  for (const [server_url, daysAgo, status] of [
    ['https://chat.coast-guard.example', 210, 200],
    ['https://messenger.fire-service.example', 96, 200],
    ['https://connect.harbour-authority.example', 2, 0],
  ] as const) {
    const added_on = dayjs().subtract(daysAgo, 'day').toISOString();
    const added_by = company.manager_id;
    state.federationServers.add({ company_id: company.id, server_url, added_by, added_on, status });
  }
}
