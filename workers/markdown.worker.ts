import { MarkdownJobs } from './markdown-jobs';
import { type MarkdownRequest, ParserMessageType } from './markdown-messages';

const jobs = new MarkdownJobs();
const SIGN_OF_LIFE_MS = 1000;

/**
 * A text that waits for the highlighter does not hold up the others. Meanwhile the page learns that the worker runs:
 * over a slow line it would else take it for one that hangs.
 */
addEventListener('message', ({ data }: MessageEvent<MarkdownRequest>) => {
  const signs = setInterval(() => postMessage({ type: ParserMessageType.InitWorker }), SIGN_OF_LIFE_MS);
  void jobs.answer(data).then((reply) => {
    clearInterval(signs);
    if (reply) postMessage(reply);
  });
});
