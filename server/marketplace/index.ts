/*
 * Joins the marketplace to the server. The bare import of `paths` is needed for its effect:
 * loading it registers the API calls.
 */
import type { Domain } from '../kernel/domain';
import { PICTURE_PATH, answerToolPicture } from './pictures';
import { marketplaceTables } from './tables';
import './paths';

/**
 * Adds these tables to the shared state's type, so other modules can use them with types.
 */
declare module '../kernel/state' {
  interface State extends ReturnType<typeof marketplaceTables> {}
}

export const domain: Domain = {
  tables: marketplaceTables,
  routes: [{ method: 'GET', path: PICTURE_PATH, answer: (_api, request) => answerToolPicture(request) }],
};
