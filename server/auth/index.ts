/*
 * Joins this folder's tables and plain HTTP routes into one domain and adds the types of the
 * tables to the shared State. The bare imports are there for what those modules register on
 * loading.
 */
import type { Domain } from '../kernel/domain';
import { addressRoutes } from './address-pages';
import { answerProvider, PROVIDER_PATH } from './single-sign-on';
import { signInTables } from './tables';
import './key-transfer';
import './login-requests';
import './paths';
import './register.paths';
import './totp.paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof signInTables> {}
}

export const domain: Domain = {
  tables: signInTables,
  routes: [
    { method: 'GET', path: PROVIDER_PATH, answer: answerProvider },
    { method: 'POST', path: PROVIDER_PATH, answer: answerProvider },
    ...addressRoutes,
  ],
};
