import type { Store } from '../kernel/store';

/** A partner server, as clients read it. It is a record only: a new one waits for ever. */
export interface FederationServerRecord {
  id: number;
  company_id: number;
  server_url: string;
  added_by: number;
  /** ISO 8601. */
  added_on: string;
  /** 200 once the partner has answered. */
  status: number;
}

export function federationTables(store: Store) {
  const federationServers = store.table<FederationServerRecord>('federation_servers');
  return {
    federationServers,
    federationServersByCompany: federationServers.index(({ company_id }) => company_id),
  };
}
