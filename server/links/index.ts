import type { Domain } from '../kernel/domain';
import { linkTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof linkTables> {}
}

export const domain: Domain = { tables: linkTables };
