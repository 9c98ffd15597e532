/*
 * Adds the table of stored templates to the state, and registers the mail paths by importing them.
 */
import type { Domain } from '../kernel/domain';
import { mailTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof mailTables> {}
}

export const domain: Domain = { tables: mailTables };
