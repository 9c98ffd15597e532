import { Injectable } from '@angular/core';
import { Company } from '@core/models/company/company';
import { listOf } from '@core/models/reading';
import { ApiError } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';

/** All that a start asks about organisations; the rest is in `CompanyService`, which few screens need. */
@Injectable({ providedIn: 'root' })
export class MembershipsService extends BaseApiService {
  /** The organisations that the user belongs to. None means the end of their session, so only an empty list says so. */
  companyMember(noCache?: boolean): Observable<Company[] | ApiError> {
    return this.call('/company/member', { no_cache: noCache }, ({ companies }) => {
      const readable = listOf(Company, companies).filter(({ id }) => id);
      if (!readable.length && !(Array.isArray(companies) && !companies.length)) throw new ApiError();
      return readable;
    });
  }
}
