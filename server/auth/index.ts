import type { Domain } from '../kernel/domain';
import { answerProof, PROOF_PATH } from './address-proof';
import './paths';
import './register.paths';
import './totp.paths';

export const domain: Domain = {
  routes: [
    {
      method: 'GET',
      path: PROOF_PATH,
      answer: (api, { path, response }) => answerProof(api, path, response),
    },
  ],
};
