/*
 * Stores partner servers, with an index that finds those of one organisation.
 */
import type { FederationServerJson } from '../../client/base/protocol/server';
import type { Store } from '../kernel/store';

/** A record only: a new partner waits for ever. */
export interface FederationServerRecord extends FederationServerJson {
  /**
   * The organisation that added the partner, and the key of the index below.
   */
  company_id: number;
}

export function federationTables(store: Store) {
  const federationServers = store.table<FederationServerRecord>('federation_servers');
  return {
    federationServers,
    federationServersByCompany: federationServers.index(({ company_id }) => company_id),
  };
}
