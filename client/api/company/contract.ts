import type { ContractJson, ContractSignatureJson } from '@base/protocol/companies';
import { flag, integer, integerOr, text, time, timeOrNone, type Loose } from '@core/models/reading';

export interface ContractSignature {
  id: number | null;
  address: { city: string; country: string; street: string; zip: string; company: string };
  companyId: number | null;
  firstName: string;
  lastName: string;
  signed: Date;
}

export class Contract {
  id = 0;
  added = new Date(NaN);
  description = '';
  lastSigned: Date | null = null;
  product = '';
  required = false;
  type = '';
  /** HTML */
  text = '';
  /** the latest; earlier ones are not kept */
  signature?: ContractSignature;

  deserialize(json: Loose<ContractJson>): this {
    this.id = integerOr(json.id, 0);
    this.added = time(json.added);
    this.description = text(json.description);
    this.lastSigned = timeOrNone(integer(json.last_signed));
    this.product = text(json.product);
    this.required = flag(json.required);
    this.type = text(json.type);
    this.text = text(json.text);
    const latest = Array.isArray(json.signatures) ? json.signatures.at(-1) : null;
    if (latest) this.signature = signatureOf(latest);
    return this;
  }
}

function signatureOf(json: Loose<ContractSignatureJson>): ContractSignature {
  const { city, country, street, zip, company } = json.address ?? {};
  return {
    id: integer(json.id),
    address: {
      city: text(city),
      country: text(country),
      street: text(street),
      zip: text(zip),
      company: text(company),
    },
    companyId: integer(json.company_id),
    firstName: text(json.first_name),
    lastName: text(json.last_name),
    signed: time(json.signed),
  };
}
