/*
 * Joins the broadcast tables, demo lists and paths into one domain; importing the paths registers
 * them.
 */
import type { Domain } from '../kernel/domain';
import { addDemoBroadcasts } from './demo';
import { broadcastTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof broadcastTables> {}
}

export const domain: Domain = { tables: broadcastTables, demo: addDemoBroadcasts };
