/*
 * Plugs share links into the server: tables, demo data and the public address, where GET shows and
 * POST unlocks. Importing `./paths` registers the signed-in calls.
 */
import type { Domain } from '../kernel/domain';
import { addDemoLink } from './demo';
import { answerPublicLink, PUBLIC_PATH } from './public-link';
import { shareTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof shareTables> {}
}

export const domain: Domain = {
  tables: shareTables,
  demo: addDemoLink,
  routes: [
    { method: 'GET', path: PUBLIC_PATH, answer: answerPublicLink },
    { method: 'POST', path: PUBLIC_PATH, answer: answerPublicLink },
  ],
};
