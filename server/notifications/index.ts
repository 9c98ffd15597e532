import type { Domain } from '../kernel/domain';
import { notificationTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof notificationTables> {}
}

export const domain: Domain = { tables: notificationTables };
