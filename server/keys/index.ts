/*
 * Adds the key tables to the server's state and loads the paths.
 */
import type { Domain } from '../kernel/domain';
import { keyTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof keyTables> {}
}

export const domain: Domain = { tables: keyTables };
