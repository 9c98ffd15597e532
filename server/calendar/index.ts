/*
 * Bundles the calendar's tables, feed route and demo data for the kernel; importing the paths runs
 * their registrations.
 */
import type { Domain } from '../kernel/domain';
import { addDemoEvents } from './demo';
import { feedRoute } from './feeds';
import { calendarTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof calendarTables> {}
}

export const domain: Domain = { tables: calendarTables, routes: [feedRoute], demo: addDemoEvents };
