/*
 * Joins the directory tables, the sample data and, through the bare import, the paths into one
 * domain.
 */
import type { Domain } from '../kernel/domain';
import { addDirectories } from './demo';
import { directoryTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof directoryTables> {}
}

export const domain: Domain = { tables: directoryTables, demo: addDirectories };
