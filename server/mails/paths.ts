/*
 * Lets an organisation read, replace and restore the wording of its mails. Each path checks the
 * permission first; what is stored under the organisation's id and the template's name then takes
 * the place of the default. A change is audited along with the wording it replaced.
 */
import { audit } from '../audit/audit';
import { requirePermission } from '../company/access';
import { integer, oneOf, text } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { defaultTemplates } from './default-templates';
import { keepsSecrets } from './secrets';
import { templateId } from './tables';

const EDIT = 'admin_edit_email_templates';
/**
 * Names are limited to those with a default, so templatesOf has an entry for each name that gets
 * through.
 */
const template = { company_id: integer, name: oneOf(...defaultTemplates.keys()) };

path('/server/get_email_templates', { company_id: integer }, (call, { company_id }) => {
  requirePermission(call, company_id, 'admin_view_email_templates');
  return { templates: templatesOf(call, company_id) };
});

path(
  '/server/store_email_template',
  { ...template, content: text },
  (call, { company_id, name, content }) => {
    requirePermission(call, company_id, EDIT);
    if (!content.trim()) refuse('missing_values', 'A mail cannot be empty');
    if (!keepsSecrets(name, content))
      refuse('secret_exposed', 'The key and the link may only be text, or the whole address of a link');
    // Read before the new wording is put in place, or the audit might show that as the old one. It
    // is the default if nothing was stored.
    const old = templatesOf(call, company_id)[name].content;
    call.state.mailTemplates.put({ id: templateId(company_id, name), content });
    audit(call, company_id, 'companysetting', 'store_email_template', {
      params: { name },
      old,
      new: content,
    });
    return { success: true };
  },
);

path('/server/restore_email_template', template, (call, { company_id, name }) => {
  requirePermission(call, company_id, EDIT);
  const old = templatesOf(call, company_id)[name].content;
  // An entry is written only if delete reports that there was something to remove.
  if (call.state.mailTemplates.delete(templateId(company_id, name)))
    audit(call, company_id, 'companysetting', 'restore_email_template', { params: { name }, old });
  return { success: true, templates: templatesOf(call, company_id) };
});

const templatesOf = ({ state }: Call, companyId: number) =>
  Object.fromEntries(
    [...defaultTemplates].map(([name, standard]) => [
      name,
      { content: state.mailTemplates.get(templateId(companyId, name))?.content ?? standard },
    ]),
  );
