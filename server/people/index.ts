/*
 * Bundles tables and demo data into one domain; importing it also registers the paths.
 */
import type { Domain } from '../kernel/domain';
import { addRegisterLinks } from './demo';
import { peopleTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof peopleTables> {}
}

export const domain: Domain = { tables: peopleTables, demo: addRegisterLinks };
