import { dropJob, processChunk } from './file-cipher-jobs';
import type { FileCipherReply, FileCipherRequest } from './file-cipher-messages';

const reply = (message: FileCipherReply, transfer: Transferable[] = []) => postMessage(message, { transfer });

addEventListener('message', ({ data: request }: MessageEvent<FileCipherRequest>) => {
  const { job } = request;
  if ('drop' in request) return dropJob(job);
  processChunk(request).then(
    (result) => reply({ job, ...result }, result.data instanceof Blob ? [] : [result.data.buffer]),
    (error: unknown) => reply({ job, error: String(error) }),
  );
});
