/*
 * Registers the notification tables and demo items with the server and loads the paths that serve
 * them.
 */
import type { Domain } from '../kernel/domain';
import { addDemoNotifications } from './demo';
import { notificationTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof notificationTables> {}
}

export const domain: Domain = { tables: notificationTables, demo: addDemoNotifications };
