/*
 * Gives the demo three broadcast lists and ties broadcast messages that the demo state already
 * holds to them. Those messages have to be there first, since nothing is sent here.
 */
import { memberIdsOf } from '../chats/tables';
import type { Demo } from '../demo/demo';
import { unixNow } from '../kernel/clock';

const DAY = 24 * 3600;

/**
 * The first recipients should differ: two lists that both began with karim would claim the same
 * messages.
 */
const lists = [
  { name: 'Site contacts', recipients: ['tobias', 'karim'] },
  { name: 'Visitor days', recipients: ['greta', 'karim'] },
  { name: 'Move volunteers', recipients: ['henrik', 'jonas', 'nadia', 'petra', 'yusuf'] },
];

/** Lene's lists. The history of each is what her conversation with its first recipient marks as a broadcast. */
export function addDemoBroadcasts({ state, userIds }: Demo): void {
  const copies = state.messages.filter(({ broadcast }) => !!broadcast);
  const created = unixNow() - 30 * DAY;
  for (const { name, recipients } of lists) {
    const member_ids = recipients.map((recipient) => userIds.get(recipient)!);
    const history = copies.filter(({ chat }) => memberIdsOf(state, chat).includes(member_ids[0]));
    // Message times may have fractions, hence the rounding. A list without history falls back to
    // its creation.
    const last_action = Math.floor(history.at(-1)?.time ?? created);
    const list = state.broadcastLists.add({
      user_id: userIds.get('lene')!,
      name,
      member_ids,
      created,
      last_action,
    });
    for (const { id } of history) state.broadcasts.add({ list_id: list.id, message_id: id });
  }
}
