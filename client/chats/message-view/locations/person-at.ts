import type { Message } from '@core/models/chats/message';
import type { User } from '@core/models/people/user';

/** Whose face marks the place in a message. Whoever hands a place on is not there. */
export const personAt = ({ isForwarded, sender }: Message): User | null => (isForwarded ? null : sender);
