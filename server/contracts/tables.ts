import type { Store } from '../kernel/store';

export const ADDRESS_PARTS = ['company', 'street', 'city', 'zip', 'country'] as const;

/** One signing of a contract, as clients read it. */
export interface SignatureRecord {
  id: number;
  contract_id: number;
  company_id: number;
  first_name: string;
  last_name: string;
  address: Record<(typeof ADDRESS_PARTS)[number], string>;
  signed: number;
}

export const contractTables = (store: Store) => ({
  contractSignatures: store.table<SignatureRecord>('contract_signatures'),
});
