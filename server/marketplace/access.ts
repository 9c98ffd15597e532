import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';

export const hasTool = (state: State, companyId: number, tool: string): boolean =>
  !!state.companies.get(companyId)?.marketplace_modules.includes(tool);

export function requireTool(state: State, companyId: number, tool: string): void {
  if (!hasTool(state, companyId, tool)) refuse('no_permission', `The tool ${tool} is switched off`);
}
