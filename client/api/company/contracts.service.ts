import { Injectable } from '@angular/core';
import { listOf, model } from '@core/models/reading';
import type { ApiError } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { json } from '@core/request/form';
import type { Observable } from 'rxjs';
import { Contract } from './contract';
import { contractServer } from './contract-server';
import { success } from '../success';

export interface ContractSigner {
  firstName: string;
  lastName: string;
  company: string;
  street: string;
  city: string;
  zip: string;
  country: string;
}

/** The organisation's contracts, kept by a service of their own beside the messaging server. */
@Injectable({ providedIn: 'root' })
export class ContractsService extends BaseApiService {
  status(companyId: number): Observable<Contract[] | ApiError> {
    return this.call(
      '/contracts/status',
      { company_id: companyId, ...this.edition },
      (p) => listOf(Contract, p.contracts),
      contractServer(),
    );
  }

  details(contractId: number, companyId: number): Observable<Contract | null | ApiError> {
    return this.call(
      '/contracts/details',
      { contract_id: contractId, company_id: companyId, ...this.edition },
      (p) => model(Contract, p.contract),
      contractServer(),
    );
  }

  sign(contractId: number, companyId: number, signer: ContractSigner): Observable<true | ApiError> {
    const { firstName, lastName, company, street, city, zip, country } = signer;
    return this.call(
      '/contracts/sign',
      {
        ...this.edition,
        contract_id: contractId,
        company_id: companyId,
        first_name: firstName,
        last_name: lastName,
        address: json({ company, street, city, zip, country }),
      },
      success,
      contractServer(),
    );
  }

  private get edition() {
    return { product: this.session.appType, language: this.session.userLanguage };
  }
}
