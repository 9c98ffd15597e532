/*
 * Reads each CSV text it is sent and posts the result.
 */
import { readCsv } from './csv-reader';

addEventListener('message', ({ data }: MessageEvent<string>) => postMessage(readCsv(data)));
