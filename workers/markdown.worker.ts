import { MarkdownJobs } from './markdown-jobs';
import type { MarkdownRequest } from './markdown-messages';

const jobs = new MarkdownJobs();

/** A text that waits for the highlighter does not hold up the others. */
addEventListener('message', ({ data }: MessageEvent<MarkdownRequest>) => {
  void jobs.answer(data).then((reply) => reply && postMessage(reply));
});
