/*
 * Adds the tables of calls to the server's state, and registers their paths and signals on import.
 */
import type { Domain } from '../kernel/domain';
import { callTables } from './tables';
import './paths';
import './signals';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof callTables> {}
}

export const domain: Domain = { tables: callTables };
