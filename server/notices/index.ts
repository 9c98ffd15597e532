/*
 * Adds the notices table to the server's state and loads the path that reads it.
 */
import type { Domain } from '../kernel/domain';
import { noticeTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof noticeTables> {}
}

export const domain: Domain = { tables: noticeTables };
