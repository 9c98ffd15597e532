import { MarkdownJobs } from './markdown-jobs';
import type { MarkdownRequest } from './markdown-messages';

const jobs = new MarkdownJobs();
let previous = Promise.resolve();

/** One after the other, so that answers leave in the order of their requests. */
addEventListener('message', ({ data }: MessageEvent<MarkdownRequest>) => {
  previous = previous.then(async () => {
    const reply = await jobs.answer(data);
    if (reply) postMessage(reply);
  });
});
