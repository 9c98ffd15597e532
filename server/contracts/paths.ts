/*
 * Lets a company's authorised users list the contracts, read one and sign it. The contracts come
 * from the fixed catalogue, while signatures are stored in the state for each company.
 * contractView() joins the two for the answers of status and details, and signing adds a signature
 * and an audit entry. contractView() checks no permission itself, so a path must call
 * requirePermission() or requireContract() before it.
 */
import type { ContractJson } from '../../client/base/protocol/companies';
import { audit } from '../audit/audit';
import { requirePermission } from '../company/access';
import { unixNow } from '../kernel/clock';
import { integer, jsonRecord, shortText } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { contracts, textOf, type SampleContract } from './catalogue';
import { ADDRESS_PARTS, type SignatureRecord } from './tables';

// A stand-in for the provider's contract service, which is a server of its own elsewhere.

const RIGHT = 'admin_sign_contracts';
/**
 * The fields that status, details and signing have in common.
 */
const asker = { company_id: integer, product: shortText, language: shortText };

path('/contracts/status', asker, (call, form) => {
  requirePermission(call, form.company_id, RIGHT);
  return { contracts: contracts.map((contract) => contractView(call, contract, form)) };
});

path('/contracts/details', { contract_id: integer, ...asker }, (call, form) => {
  // This checks the permission as well as the contract.
  const contract = requireContract(call, form);
  return { contract: { ...contractView(call, contract, form), text: textOf(contract, languageOf(form)) } };
});

path(
  '/contracts/sign',
  { contract_id: integer, ...asker, first_name: shortText, last_name: shortText, address: jsonRecord },
  (call, { contract_id, company_id, first_name, last_name, address: sent }) => {
    const contract = requireContract(call, { contract_id, company_id });
    // The address is free JSON, so each part is checked here to be a string that is not blank and
    // has at most 255 characters. A missing part is undefined and fails too.
    const values = [first_name, last_name, ...ADDRESS_PARTS.map((part) => sent[part])];
    if (!values.every((value) => typeof value === 'string' && value.trim() && value.length <= 255))
      refuse('missing_values', 'The name and the whole address are needed');
    // Copies the known parts alone, so that other keys the client sent are not stored.
    const address = Object.fromEntries(
      ADDRESS_PARTS.map((part) => [part, sent[part]]),
    ) as SignatureRecord['address'];
    const signer = { first_name, last_name, address };
    // Signing again adds another signature and leaves the earlier ones in place.
    call.state.contractSignatures.add({ contract_id, company_id, ...signer, signed: unixNow() });
    audit(call, company_id, 'company', 'sign_contract', {
      params: { contract_id, type: contract.type },
      new: signer,
    });
    return { success: true };
  },
);

function requireContract(call: Call, form: { contract_id: number; company_id: number }): SampleContract {
  // Checked before the lookup, so that a caller without the right gets the same refusal for any
  // contract id.
  requirePermission(call, form.company_id, RIGHT);
  return (
    contracts.find(({ id }) => id === form.contract_id) ??
    refuse('invalid_value', 'There is no such contract')
  );
}

/**
 * Other languages fall back to English, as "fr" does.
 */
const languageOf = ({ language }: { language: string }) => (language === 'de' ? 'de' : 'en');

function contractView(
  { state }: Call,
  contract: SampleContract,
  form: { company_id: number; product: string; language: string },
): ContractJson {
  const { id, type, required } = contract;
  const signatures = state.contractSignatures.filter(
    ({ contract_id, company_id }) => contract_id === id && company_id === form.company_id,
  );
  // The product is handed back as it was sent. A company that has not signed gets an empty list
  // and null for last_signed.
  return {
    ...{ id, type, required, signatures },
    product: form.product,
    description: contract[languageOf(form)].title,
    added: state.companies.get(form.company_id)!.created,
    last_signed: signatures.at(-1)?.signed ?? null,
  };
}
