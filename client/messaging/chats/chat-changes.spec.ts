import type { Chat } from '@core/models/chats/chat';
import { conversation } from '../testing/messaging-harness';
import { type ChatChange, mergeRecord, newMessage, unreadInList } from './chat-changes';

const at = (second: number) => new Date(second * 1000);
const accessKey = new Uint8Array(1);
const arrival = (second: number) => newMessage(at(second));
const openTheChat: ChatChange = () => ({ unreadMessages: 0 });
const rename: ChatChange = () => ({ name: 'renamed here' });

it.each<[string, Partial<Chat> | null, Partial<Chat>, ChatChange[], Partial<Chat>]>([
  ['is taken as it is where nothing is known', null, { unreadMessages: 2 }, [], { unreadMessages: 2 }],
  ['wins over what was known before', { name: 'old', unreadMessages: 5 }, {}, [], { unreadMessages: 0 }],
  ['leaves the decrypted key', { key: 'a', accessKey }, { key: 'a' }, [], { accessKey }],
  ['brings a new key', { key: 'a', accessKey }, { key: 'b' }, [], { accessKey: undefined }],
  [
    'knows not what was just written',
    { lastAction: at(9) },
    { lastAction: at(5) },
    [],
    { lastAction: at(9) },
  ],
  ['undoes nothing that was done since', null, { name: 'old' }, [rename], { name: 'renamed here' }],
  ['lacks a message', null, { unreadMessages: 1, lastAction: at(5) }, [arrival(6)], { unreadMessages: 2 }],
  ['has the message', null, { unreadMessages: 2, lastAction: at(6) }, [arrival(6)], { unreadMessages: 2 }],
  [
    'has one of two',
    null,
    { unreadMessages: 2, lastAction: at(6) },
    [6, 7].map((time) => arrival(time)),
    { unreadMessages: 3 },
  ],
  [
    'lacks two, of which the first was counted last: the list of a chat had it that the user then left',
    null,
    { unreadMessages: 0, lastAction: at(5) },
    [7, 6].map((time) => arrival(time)),
    { unreadMessages: 2 },
  ],
  [
    'counts what was read since',
    null,
    { unreadMessages: 2, lastAction: at(6) },
    [openTheChat],
    { unreadMessages: 0 },
  ],
  [
    'has what came after the reading',
    null,
    { unreadMessages: 9, lastAction: at(7) },
    [openTheChat, arrival(6), arrival(7)],
    { unreadMessages: 2 },
  ],
  [
    'has what was read in the open chat, and what came after it was left',
    null,
    { unreadMessages: 9, lastAction: at(7) },
    [arrival(6), () => unreadInList(3), arrival(7)],
    { unreadMessages: 4, lastAction: at(7) },
  ],
])('a record of the server %s', (_, known, fresh, since, expected) => {
  const before = known && conversation(5, { lastAction: at(1), ...known });
  const merged = mergeRecord(before ?? undefined, conversation(5, { lastAction: at(1), ...fresh }), since);
  expect(merged).toMatchObject(expected);
});
