/*
 * Reads a signer's details from a contract's signature and puts such details into the contract's
 * HTML.
 */
import type { Contract } from '@api/company/contract';
import type { ContractSigner } from '@api/company/contracts.service';
import { escapeHtml } from '@base/text/escape-html';

export const NOBODY: ContractSigner = {
  firstName: '',
  lastName: '',
  company: '',
  street: '',
  city: '',
  zip: '',
  country: '',
};

export function signerOf({ signature }: Contract): ContractSigner | null {
  return signature
    ? { firstName: signature.firstName, lastName: signature.lastName, ...signature.address }
    : null;
}

/** In one pass, so that a value that looks like a placeholder stays as it is. */
export function replacePlaceholders(text: string, signer: ContractSigner): string {
  const { firstName, lastName, company, street, zip, city, country } = signer;
  // Each entry is a list of lines. The empty one after the last name adds a line break, and empty
  // address parts keep their line.
  const lines: Record<string, string[]> = {
    first_name: [firstName],
    last_name: [lastName, ''],
    address: [company, street, `${zip} ${city}`, country],
  };
  // A function, because in a replacement string $& would stand for the matched placeholder.
  return text.replace(/\{\{(first_name|last_name|address)\}\}/g, (_, name: string) =>
    lines[name].map(escapeHtml).join('<br>'),
  );
}
