import type { UserStatusJson } from '../../client/base/protocol/people';
import { audit } from '../audit/audit';
import { requirePermission } from '../company/access';
import { tellCompanyChanged } from '../company/events';
import type { CompanyRecord } from '../company/tables';
import { boolean, integer, shortText } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { isSameName } from './names';

path(
  '/manage/create_status',
  { company_id: integer, name: shortText, notifications: boolean },
  (call, form) => {
    const company = requireCompany(call, form.company_id);
    const name = form.name.trim();
    if (!name) refuse('missing_values', 'The status needs a name');
    // Users choose a status by its name.
    if (company.statuses.some((other) => isSameName(other.name, name)))
      refuse('status_exists', 'There is a status of this name already');
    const id = Math.max(0, ...company.statuses.map((other) => other.id)) + 1;
    const status: UserStatusJson = { id, name, notifications: form.notifications ? '1' : '0' };
    call.state.companies.update(company, { statuses: [...company.statuses, status] });
    tellCompanyChanged(call, company.id);
    audit(call, company.id, 'companysetting', 'create_status', { new: status });
    return { status: company.statuses };
  },
);

path('/manage/delete_status', { company_id: integer, status_id: integer }, (call, form) => {
  const company = requireCompany(call, form.company_id);
  const status =
    company.statuses.find(({ id }) => id === form.status_id) ??
    refuse('invalid_value', 'There is no such status');
  call.state.companies.update(company, { statuses: company.statuses.filter((other) => other !== status) });
  tellCompanyChanged(call, company.id);
  audit(call, company.id, 'companysetting', 'delete_status', { old: status });
  return { success: true };
});

function requireCompany(call: Call, companyId: number): Readonly<CompanyRecord> {
  requirePermission(call, companyId, 'admin_edit_company_status');
  return call.state.companies.get(companyId)!;
}
