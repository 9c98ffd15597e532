/*
 * Asks the contract server for the terms of use and sends back what the user allowed. Each request
 * carries the fields of `edition`, so the server knows for which app and in which language the
 * terms are meant.
 */
import { Injectable } from '@angular/core';
import { listOf, model, type Json } from '@core/models/reading';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';
import { contractServer } from '../company/contract-server';
import { TermsEntry } from './terms-entry';

export interface TermsConsent {
  accepted: boolean;
  allowContact: boolean;
  allowThirdparty: boolean;
}

/** Terms of use, kept by the same service as the contracts. */
@Injectable({ providedIn: 'root' })
export class TermsService extends BaseApiService {
  status(): Observable<TermsEntry[] | ApiError> {
    return this.call('/terms/status', this.edition, (p) => listOf(TermsEntry, p.terms), contractServer());
  }

  details(termsId: number): Observable<TermsEntry | null | ApiError> {
    const fields = { ...this.edition, term_id: termsId };
    // An entry that the answer lacks is passed on as null and not as an error, unlike in `accept`.
    return this.call('/terms/details', fields, (p) => model(TermsEntry, p.term), contractServer());
  }

  /** Yields the server's record of the acceptance. */
  accept(
    termsId: number,
    { accepted, allowContact, allowThirdparty }: TermsConsent,
  ): Observable<Json | ApiError> {
    // The server's names `contact` and `thirdparty` are the ones that `TermsEntry` reads back.
    return this.call(
      '/terms/accept',
      { ...this.edition, term_id: termsId, accepted, contact: allowContact, thirdparty: allowThirdparty },
      (p) => required<Json>(p.term),
      contractServer(),
    );
  }

  /**
   * A getter, so a change of language takes effect with the next request. The app type fills both
   * `provider` and `product`.
   */
  private get edition() {
    const { appType: product, userLanguage: language } = this.session;
    return { provider: product, product, language };
  }
}
