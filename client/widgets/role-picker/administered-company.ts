import type { Company } from '@core/models/company/company';
import type { Permissions } from '@core/models/company/permissions';
import type { Observable } from 'rxjs';

/** The organisation chosen in the administration, and what the user may do there. The administration provides it. */
export abstract class AdministeredCompany {
  abstract readonly selectedCompany$: Observable<Company | null | undefined>;
  abstract readonly permissions$: Observable<Permissions | null | undefined>;
}
