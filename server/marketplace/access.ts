/*
 * Tells which tools are switched on, reading `marketplace_modules` of the organisations afresh at
 * each call. An unknown organisation counts as having none, and a tool that several of a user's
 * organisations share is listed once.
 */
import type { MarketplaceToolsEnum } from '../../client/base/protocol/companies';
import { currentMemberships } from '../company/tables';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';

export const hasTool = (state: State, companyId: number, tool: `${MarketplaceToolsEnum}`): boolean =>
  !!state.companies.get(companyId)?.marketplace_modules.includes(tool);

/** What any of the user's organisations has switched on. */
export const toolsOfUser = (state: State, userId: number): string[] => [
  ...new Set(
    currentMemberships(state, userId).flatMap(
      ({ company_id }) => state.companies.get(company_id)?.marketplace_modules ?? [],
    ),
  ),
];

/**
 * Gives nothing back when the tool is on, so callers put it ahead of the work it guards.
 */
export function requireTool(state: State, companyId: number, tool: `${MarketplaceToolsEnum}`): void {
  if (!hasTool(state, companyId, tool)) refuse('no_permission', `The tool ${tool} is switched off`);
}
