/*
 * Adds the picture table to the server's state and answers GET requests for the pictures in it.
 */
import type { Domain } from '../kernel/domain';
import { answerPicture } from './pictures';
import { pictureTables } from './tables';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof pictureTables> {}
}

export const domain: Domain = {
  tables: pictureTables,
  routes: [
    {
      method: 'GET',
      path: '/pictures/',
      answer: ({ state }, { path, response }) => answerPicture(state, path, response),
    },
  ],
};
