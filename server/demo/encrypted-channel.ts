import { putMember } from '../chats/membership';
import type { State } from '../kernel/state';
import { demoAccounts } from './demo';

/** Lets the printed accounts that have keys into the encrypted channel, for clients with the flag "megolm". */
export function openEncryptedChannel(state: State) {
  const channel = state.channels.find(({ name }) => name === 'incident-vault')!;
  for (const { email, keyPassword } of demoAccounts)
    if (keyPassword) putMember(state, channel, state.users.find((user) => user.email === email)!.id);
  return channel;
}
