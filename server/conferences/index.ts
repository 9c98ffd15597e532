/*
 * Offers the conference tables as a domain; importing the paths registers them.
 */
import type { Domain } from '../kernel/domain';
import { conferenceTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof conferenceTables> {}
}

export const domain: Domain = { tables: conferenceTables };
