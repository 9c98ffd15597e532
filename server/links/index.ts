/*
 * Bundles the link tables and demo content into one domain and widens State to match.
 */
import type { Domain } from '../kernel/domain';
import { addDemoLinks } from './demo';
import { linkTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof linkTables> {}
}

export const domain: Domain = { tables: linkTables, demo: addDemoLinks };
