/*
 * Offers the contract tables and their demo data as a domain; importing the paths registers them.
 */
import type { Domain } from '../kernel/domain';
import { addSignature } from './demo';
import { contractTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof contractTables> {}
}

export const domain: Domain = { tables: contractTables, demo: addSignature };
