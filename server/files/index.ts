/*
 * Gathers the tables, demo data and download route of the file storage into one domain. The bare
 * imports matter for their effect on loading: `files.paths` and `paths`, for instance, register
 * their handlers then.
 */
import { fillStorages } from '../demo/storage';
import type { Domain } from '../kernel/domain';
import { answerDownload } from './download';
import { fileTables } from './tables';
import './files.paths';
import './paths';
import './sync.paths';
import './upload.paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof fileTables> {}
}

export const domain: Domain = {
  tables: fileTables,
  demo: fillStorages,
  routes: [
    {
      method: 'POST',
      path: '/file/download',
      answer: (api, { request, response }) => answerDownload(api, request, response),
    },
  ],
};
