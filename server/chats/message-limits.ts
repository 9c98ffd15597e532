import { mayReadFile } from '../files/access';
import type { Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { NewMessage } from './messages';

/** Of files, and of links. Every reader fetches and draws what a message carries. */
export const MAX_ATTACHED = 30;
const MAX_METAINFO_LENGTH = 10_000;
const MAX_PAYLOAD_LENGTH = 1_000_000;

/** The files that somebody wants to send. */
export function requireFiles(call: Call, fileIds: number[]): number[] {
  if (fileIds.length > MAX_ATTACHED) refuse('limit_reached', `At most ${MAX_ATTACHED} files in a message`);
  if (!fileIds.every((id) => mayReadFile(call, id))) refuse('no_permission', 'You have no such file');
  return fileIds;
}

export function requireContent({ text, messagePayload, metainfo, file_ids, location }: NewMessage): void {
  if ((metainfo ?? '').length > MAX_METAINFO_LENGTH || (messagePayload ?? '').length > MAX_PAYLOAD_LENGTH) {
    refuse('data_too_large', 'The message is too large');
  }
  if (!text && !messagePayload && !file_ids?.length && !location) {
    refuse('missing_values', 'The message is empty');
  }
}

export const isCiphertext = (value: string): boolean => /^([0-9a-f]{32})+$/i.test(value);
