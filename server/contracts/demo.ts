/*
 * Adds a sample signature to the demo data, in the name of the first company's manager.
 */
import type { Demo } from '../demo/demo';

/** One contract is signed, another still waits. */
export function addSignature({ state }: Demo): void {
  // Needs at least one company, whose manager exists.
  const [{ id, name, manager_id, created }] = state.companies.all();
  const { first_name, last_name } = state.users.get(manager_id)!;
  // Contract 1, also required, stays unsigned.
  state.contractSignatures.add({
    contract_id: 2,
    company_id: id,
    first_name: first_name ?? '',
    last_name: last_name ?? '',
    address: { company: name, street: 'Harbour Road 12', city: 'Norrvik', zip: '24105', country: 'Germany' },
    signed: created + 3600,
  });
}
