/*
 * Joins the surveys to the server: tables, export route and demo data, while the bare imports
 * register the request paths.
 */
import type { Domain } from '../kernel/domain';
import { addDemoPolls } from './demo';
import { answerExport } from './export';
import { pollTables } from './tables';
import './paths';
import './questions.paths';

/**
 * Adds the survey tables to the State type, so that call.state.polls is known wherever State is
 * used.
 */
declare module '../kernel/state' {
  interface State extends ReturnType<typeof pollTables> {}
}

export const domain: Domain = {
  tables: pollTables,
  routes: [{ method: 'POST', path: '/poll/export', answer: answerExport }],
  demo: addDemoPolls,
};
