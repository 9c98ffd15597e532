/*
 * Joins the partner tables, the sample data and, through the bare import, the paths into one
 * domain.
 */
import type { Domain } from '../kernel/domain';
import { addPartnerServers } from './demo';
import { federationTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof federationTables> {}
}

export const domain: Domain = { tables: federationTables, demo: addPartnerServers };
