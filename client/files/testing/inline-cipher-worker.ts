import { answerCipherRequest } from '@workers/file-cipher-jobs';
import type { FileCipherRequest } from '@workers/file-cipher-messages';
import { afterAll, beforeAll, vi } from 'vitest';

/** The test runner serves no worker scripts: this runs the cipher worker's code on the page. */
export function useInlineCipherWorker(): void {
  class InlineWorker {
    onmessage?: (event: { data: unknown }) => void;

    postMessage(request: FileCipherRequest): void {
      void answerCipherRequest(structuredClone(request)).then((data) => data && this.onmessage?.({ data }));
    }
  }
  beforeAll(() => void vi.stubGlobal('Worker', InlineWorker));
  afterAll(() => void vi.unstubAllGlobals());
}
