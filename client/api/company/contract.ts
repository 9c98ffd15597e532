import type { ContractJson, ContractSignatureJson } from '@base/protocol/companies';
import {
  flag,
  integer,
  integerOrZero,
  listOfValues,
  model,
  modelOf,
  text,
  time,
  timeOrNone,
} from '@core/models/reading';

export class ContractSignature extends modelOf<ContractSignatureJson>()({
  id: integer,
  address: (sent) => ({
    city: text(sent?.city),
    country: text(sent?.country),
    street: text(sent?.street),
    zip: text(sent?.zip),
    company: text(sent?.company),
  }),
  companyId: integer,
  firstName: text,
  lastName: text,
  signed: time,
}) {}

export class Contract extends modelOf<ContractJson>()({
  id: integerOrZero,
  added: time,
  description: text,
  lastSigned: (sent) => timeOrNone(integer(sent)),
  product: text,
  required: flag,
  type: text,
  /** HTML */
  text,
  /** the latest; earlier ones are not kept */
  signature: ['signatures', (sent) => model(ContractSignature, listOfValues(sent).at(-1))],
}) {}
