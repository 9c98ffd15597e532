/*
 * Reads the terms of use and records a user's decision on them. Each request starts from the same
 * edition fields, adds its own, and goes to the contract service's address instead of the
 * session's usual one. The server's refusals and lost connections arrive as an ApiError value in
 * the stream, so callers must check the result before using it.
 */
import { Injectable } from '@angular/core';
import { settings } from '@core/environment/settings';
import { listOf, model, type Json } from '@core/models/reading';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';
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
    return this.call('/terms/status', this.edition, (p) => listOf(TermsEntry, p.terms), this.server);
  }

  details(termsId: number): Observable<TermsEntry | null | ApiError> {
    const fields = { ...this.edition, term_id: termsId };
    return this.call('/terms/details', fields, (p) => model(TermsEntry, p.term), this.server);
  }

  /** Yields the server's record of the acceptance. */
  accept(
    termsId: number,
    { accepted, allowContact, allowThirdparty }: TermsConsent,
  ): Observable<Json | ApiError> {
    // The three choices are sent together, so a refusal is transmitted as false and not left out.
    // An answer without the term record becomes an ApiError.
    return this.call(
      '/terms/accept',
      { ...this.edition, term_id: termsId, accepted, contact: allowContact, thirdparty: allowThirdparty },
      (p) => required<Json>(p.term),
      this.server,
    );
  }

  private get server() {
    return { baseUrl: settings().contractServiceBaseUrl };
  }

  /**
   * The app type fills two fields: a session with 'tolvarin' and 'de' gives provider and product
   * 'tolvarin' and language 'de'.
   */
  private get edition() {
    const { appType: product, userLanguage: language } = this.session;
    return { provider: product, product, language };
  }
}
