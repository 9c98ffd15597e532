/*
 * Runs each message through the cipher jobs and posts any reply, handing over the buffer of bare
 * bytes without a copy.
 */
import { answerCipherRequest } from './file-cipher-jobs';
import type { FileCipherRequest } from './file-cipher-messages';

addEventListener('message', async ({ data }: MessageEvent<FileCipherRequest>) => {
  const reply = await answerCipherRequest(data);
  if (!reply) return;
  const transfer = 'data' in reply && !(reply.data instanceof Blob) ? [reply.data.buffer] : [];
  postMessage(reply, { transfer });
});
