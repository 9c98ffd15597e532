/*
 * Registers the calls with which administrators list the tools, read the dialog texts and switch
 * tools on or off. The organisation's `marketplace_modules` decides whether a tool is on, while
 * `toolActivations` only adds when and by whom. Both switching calls end in `switchTool`, which
 * checks, stores, notifies and records, in that order.
 */
import type { MarketplaceModuleJson } from '../../client/base/protocol/companies';
import type { PermissionName } from '../../client/base/protocol/permissions';
import { audit } from '../audit/audit';
import { requirePermission } from '../company/access';
import { tellCompanyChanged } from '../company/events';
import { integer, shortText } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { unixNow } from '../kernel/clock';
import { catalogue, dialogTexts, languageOf, type Tool } from './catalogue';
import { iconAddress, slideAddresses } from './pictures';

/**
 * Checks the permission first and the booked feature second, then returns the organisation so that
 * the caller need not look it up again.
 */
function requireMarketplace(call: Call, companyId: number, permission: PermissionName) {
  requirePermission(call, companyId, permission);
  const company = call.state.companies.get(companyId)!;
  return company.features.includes('marketplace')
    ? company
    : refuse('no_permission', 'This organisation has no marketplace');
}

/**
 * Turns an id from a request into a tool, so that the code after it never has to handle a missing
 * one.
 */
const requireKnownTool = (id: number): Tool =>
  catalogue.find((tool) => tool.id === id) ?? refuse('invalid_value', 'There is no such tool');

path(
  '/manage/list_marketplace_modules',
  { company_id: integer, language: shortText },
  (call, { company_id, language }) => {
    // Also shown before the feature is booked.
    requirePermission(call, company_id, 'admin_marketplace_access');
    const company = call.state.companies.get(company_id)!;
    const modules = catalogue.map((tool): MarketplaceModuleJson => {
      const [name, description] = tool[languageOf(language)];
      const activation = company.marketplace_modules.includes(tool.identifier)
        ? (call.state.toolActivations.get(`${company.id}/${tool.id}`) ?? {
            time: company.created,
            user_id: company.manager_id,
          })
        : undefined;
      // A tool that is on without a stored activation is shown as activated by the manager when
      // the organisation was created. For a tool that is off both fields are null, even if a
      // record of an earlier activation remains.
      return {
        id: tool.id,
        identifier: tool.identifier,
        name,
        description,
        icon_url: iconAddress(call.origin, tool),
        slider_urls: slideAddresses(call.origin, tool),
        maintainer_name: tool.maintainer ?? 'Tolvarin',
        maintainer_contact: 'support@tolvarin.example',
        type: tool.type,
        tags: tool.tags,
        registered_at: company.created,
        activated_at: activation?.time ?? null,
        activated_by: activation?.user_id ?? null,
      };
    });
    return { modules };
  },
);

path(
  '/manage/get_marketplace_module_texts',
  { company_id: integer, module_id: integer, language: shortText },
  (call, { company_id, module_id, language }) => {
    // Called for its refusals alone. Unlike the list, the texts require the feature to be booked.
    requireMarketplace(call, company_id, 'admin_marketplace_access');
    return { texts: dialogTexts(requireKnownTool(module_id), languageOf(language)) };
  },
);

const switchFields = { company_id: integer, module_id: integer };
path('/manage/activate_marketplace_module', switchFields, (call, form) =>
  switchTool(call, form.company_id, form.module_id, true),
);
path('/manage/deactivate_marketplace_module', switchFields, (call, form) =>
  switchTool(call, form.company_id, form.module_id, false),
);

/**
 * Sets the tool to the wanted state `on`, rather than flipping it, so a repeated request does no
 * harm.
 */
function switchTool(call: Call, companyId: number, toolId: number, on: boolean) {
  const { state, user } = call;
  const company = requireMarketplace(call, companyId, 'admin_marketplace_manage_official_tools');
  const { identifier } = requireKnownTool(toolId);
  // Already as wanted: nothing is written, nobody is notified, and the first activation keeps its
  // time and user.
  if (company.marketplace_modules.includes(identifier) === on) return { success: true };
  // A new array without the tool serves both directions. From calendar and voip, switching voip
  // off leaves calendar; switching survey on appends it at the end.
  const others = company.marketplace_modules.filter((other) => other !== identifier);
  state.companies.update(company, { marketplace_modules: on ? [...others, identifier] : others });
  // The key must have the same form as in the list above. Switching off leaves the record, which
  // the list ignores while the identifier is absent.
  if (on) state.toolActivations.put({ id: `${companyId}/${toolId}`, time: unixNow(), user_id: user.id });
  tellCompanyChanged(call, companyId);
  // The action reads "activate_marketplace_module" or, with the prefix,
  // "deactivate_marketplace_module".
  audit(call, companyId, 'companysetting', `${on ? '' : 'de'}activate_marketplace_module`, {
    params: { identifier },
  });
  return { success: true };
}
