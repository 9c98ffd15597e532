/*
 * Hands over the key tables; importing './paths' registers the paths as a side effect.
 */
import type { Domain } from '../kernel/domain';
import { deviceKeyTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof deviceKeyTables> {}
}

export const domain: Domain = { tables: deviceKeyTables };
