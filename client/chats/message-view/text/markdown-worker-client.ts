/*
 * Starts the markdown worker as a module worker and connects its messages through `WorkerWrapper`.
 */
import { WorkerWrapper } from '@crypto/worker/worker-wrapper';

export class MarkdownWorkerClient extends WorkerWrapper {
  constructor() {
    super();
    this.worker = new Worker(new URL('../../../../workers/markdown.worker', import.meta.url), {
      type: 'module',
    });
    this.setupMsgHandlers();
  }
}
