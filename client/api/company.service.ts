import { Injectable } from '@angular/core';
import { Company } from '@core/models/company';
import { listOf } from '@core/models/reading';
import { type ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';

@Injectable({ providedIn: 'root' })
export class CompanyService extends BaseApiService {
  /** The organisations that the user belongs to. None means the end of his session, so the list must be there. */
  companyMember(noCache?: boolean): Observable<Company[] | ApiError> {
    return this.call('/company/member', { no_cache: noCache }, (p) => listOf(Company, required(p.companies)));
  }
}
