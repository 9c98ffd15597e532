/*
 * Passes each message to the key jobs and posts the reply, if any.
 */
import { answerCryptoRequest } from './crypto-jobs';
import type { CryptoWorkerRequest } from './crypto-messages';

addEventListener('message', ({ data }: MessageEvent<CryptoWorkerRequest>) => {
  void answerCryptoRequest(data).then((reply) => reply && postMessage(reply));
});
