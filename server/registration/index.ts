/*
 * Adds the registration tables to the state; importing the path files runs their openPath calls.
 */
import type { Domain } from '../kernel/domain';
import { registrationTables } from './tables';
import './paths';
import './password-reset.paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof registrationTables> {}
}

export const domain: Domain = { tables: registrationTables };
