/*
 * Hands the organisation tables to the kernel, types them into State and loads the paths.
 */
import type { Domain } from '../kernel/domain';
import { companyTables } from './tables';
import './administration.paths';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof companyTables> {}
}

export const domain: Domain = { tables: companyTables };
