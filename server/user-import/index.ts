/*
 * Joins the import tables to the server's state and loads the paths that use them.
 */
import type { Domain } from '../kernel/domain';
import { userImportTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof userImportTables> {}
}

export const domain: Domain = { tables: userImportTables };
