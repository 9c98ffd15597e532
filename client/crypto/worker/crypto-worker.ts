/*
 * Starts the crypto worker script as a module worker, then connects its events to the wrapper's
 * streams.
 */
import { WorkerWrapper } from './worker-wrapper';

export class CryptoWorker extends WorkerWrapper {
  constructor() {
    super();
    this.worker = new Worker(new URL('../../../workers/crypto.worker', import.meta.url), { type: 'module' });
    this.setupMsgHandlers();
  }
}
