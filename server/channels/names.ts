import { refuse } from '../kernel/refusal';

const LONGEST_NAME = 50;

/** The name of something that a channel keeps a list of, such as a webhook. */
export const requireName = (name: string): string =>
  name.trim() && name.length <= LONGEST_NAME
    ? name
    : refuse('invalid_value', `A name has 1 to ${LONGEST_NAME} characters`);
