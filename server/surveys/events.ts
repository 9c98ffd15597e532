import { tellChange } from '../chats/events';
import { addChatEvent } from '../chats/messages';
import type { Call } from '../kernel/path';
import { addNotification } from '../notifications/tables';
import { inviteeIdsOf, readerIdsOf } from './access';
import type { Poll } from './tables';
import { pollView } from './views';

type Change = 'created' | 'edited' | 'watched' | 'answer_stored';
type Notice = 'poll_invited' | 'poll_edited' | 'poll_answered';

/** Tells those of the users who may see the survey. Whoever caused it needs no notification. */
export function tellPoll(call: Call, poll: Poll, userIds: number[], change: Change, notice?: Notice): void {
  const { state } = call;
  const readers = readerIdsOf(state, poll, userIds);
  for (const id of readers) if (notice && id !== call.user.id) addNotification(state, id, notice, poll.id);
  tellChange(call, readers, change, 'poll', (viewer) => pollView(viewer, poll));
}

/** Tells the users or channels with these ids of their invitation, except people who had one before. */
export function announce(call: Call, poll: Poll, ids: number[], formerInvitees: number[] = []): void {
  const { state } = call;
  const newcomers = inviteeIdsOf(state, poll).filter((id) => !formerInvitees.includes(id));
  tellPoll(call, poll, newcomers, 'created', 'poll_invited');
  if (poll.invite_to !== 'channels') return;
  for (const channel of ids.flatMap((id) => state.channels.get(id) ?? []))
    addChatEvent(call, channel, poll.creator_id, 'poll_invited', { type: 'poll', id: poll.id });
}
