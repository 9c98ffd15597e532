/*
 * Adds the contract's id to the signature as the client knows it, and defines the store table that
 * keeps such records.
 */
import type { ContractSignatureJson } from '../../client/base/protocol/companies';
import type { Store } from '../kernel/store';

export const ADDRESS_PARTS = ['company', 'street', 'city', 'zip', 'country'] as const;

/** One signing of a contract. */
export interface SignatureRecord extends ContractSignatureJson {
  contract_id: number;
}

export const contractTables = (store: Store) => ({
  contractSignatures: store.table<SignatureRecord>('contract_signatures'),
});
