/*
 * Checks the search service against a harness that answers by path and records what was sent. A
 * table covers the path and form fields of the simple searches. Two further groups cover what the
 * service does with the answers: merging users with chats into one list without doubles, and
 * finding the chat of each message. Both also cut off single paths to see which failures are
 * tolerated and which end the search.
 */
import { Chat } from '@core/models/chats/chat';
import { FileFactoryService } from '@core/models/files/file-factory.service';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { ChannelAction, ChannelActionType, selectConversations } from '@core/store/chats';
import { provideAppStore } from '@core/store/app-state';
import { Store } from '@ngrx/store';
import { SearchService } from './search.service';
import { ApiHarness, testCalls } from '../testing/api-harness';
import { channel, chatFakes } from '../testing/chat-fakes';

/**
 * The file factory is replaced by one that returns the record itself, so no real file models are
 * built here.
 */
const providers = [
  ...chatFakes(),
  provideAppStore(),
  { provide: FileFactoryService, useValue: { create: (record: unknown) => record } },
];
/**
 * What a storage search sends if no storage is given: folder 0 of the personal storage of the
 * user, whose id is 1 here.
 */
const own = { folder_id: '0', type: 'personal', type_id: '1' };

// Each row holds the call, the expected path and the expected form, whose values are all strings.
// In the `messages` row, the 900 milliseconds of the start are cut off, which leaves 1700000000
// seconds, and the `conversationId` of null does not appear in the form.
testCalls(
  SearchService,
  {
    files: [(s) => s.files('plan'), '/search/files', { searchtag: 'plan', ...own }],
    folders: [(s) => s.folders('plan'), '/search/folders', { searchtag: 'plan', ...own }],
    filesAndFolders: [(s) => s.filesAndFolders('plan'), '/search/files', { searchtag: 'plan', ...own }],
    channels: [(s) => s.channels('news'), '/channels/subscripted', { search: 'news', company: '3' }],
    conversations: [(s) => s.conversations('ada'), '/search/conversations', { searchtag: 'ada' }],
    messages: [
      (s) =>
        s.messages({
          start: new Date(1_700_000_000_900),
          end: new Date(1_700_000_100_000),
          channelId: 7,
          conversationId: null,
          offset: 0,
          limit: 50,
        }),
      '/search/messages',
      { start_time: '1700000000', end_time: '1700000100', channel_id: '7', offset: '0', limit: '50' },
    ],
  },
  providers,
);

describe('users and chats in one list', () => {
  // User 11 is the only member listed in conversation 20, user 10 appears only together with 11 in
  // conversation 21, and 22 has no members.
  const search = () =>
    new ApiHarness(providers)
      .answer('/channels/subscripted', { channels: [{ id: 7, type: 'public' }] })
      .answer('/users/listing', { users: [{ id: 10 }, { id: 11 }] })
      .answer('/search/conversations', {
        conversations: [
          { id: 20, members: [{ id: 11 }] },
          { id: 21, members: [{ id: 10 }, { id: 11 }] },
          { id: 22, members: [] },
        ],
      });
  // An `ApiError` gives false, so a comparison with a list fails instead of throwing.
  const shown = (list: (Chat | User)[] | ApiError) =>
    Array.isArray(list) && list.map((one) => `${one instanceof User ? 'user' : one.type} ${one.id}`);

  it('names nobody twice', async () => {
    const harness = search();
    const list = await harness.result(harness.inject(SearchService).usersAndChats('a'));
    // User 11 is left to conversation 20. User 10 stays, as sharing the larger conversation 21
    // does not count as having one of their own. Conversation 22 is gone for want of members.
    expect(shown(list)).toEqual(['channel 7', 'user 10', 'conversation 20', 'conversation 21']);
    // The user with id 1, who is searching, is excluded by the request itself.
    expect(harness.sent.find(({ path }) => path === '/users/listing')?.form).toEqual({
      company: '3',
      limit: '40',
      offset: '0',
      key_hashes: 'false',
      search: 'a',
      sorting: 'null',
      exclude_user_ids: '[1]',
    });
  });

  it('does without a part that failed, but not without all', async () => {
    // The service logs a failed user listing; the mock keeps that out of the test output.
    vi.spyOn(console, 'error').mockReturnValue();
    const harness = search().disconnect('/users/listing');
    const service = harness.inject(SearchService);
    expect(shown(await harness.result(service.usersAndChats('a')))).toEqual([
      'channel 7',
      'conversation 20',
      'conversation 21',
    ]);
    // The user listing is still cut off from before, so now all three searches fail.
    harness.disconnect('/channels/subscripted').disconnect('/search/conversations');
    expect(await harness.result(service.usersAndChats('a'))).toBeInstanceOf(ApiError);
  });
});

describe('found messages', () => {
  const record = (id: number, of: object) => ({ id, sender: {}, ...of });
  const window = { start: new Date(0), end: new Date(), offset: 0, limit: 50 };
  // Channel 7 is in the store, channel 8 can be fetched, and channel 9 is known nowhere.
  // Conversation 7 shares its number with channel 7, so a mix-up of the two kinds of id would
  // show.
  const setUp = () => {
    const harness = new ApiHarness(providers).answer('/search/messages', {
      results: {
        messages: [
          record(1, { channel_id: 7, conversation_id: 0 }),
          record(2, { channel_id: 8 }),
          record(3, { channel_id: 9 }),
          record(4, { conversation_id: 7 }),
          record(5, { conversation_id: 7 }),
        ],
      },
    });
    // The service will ask for 8 and 9, but only 8 is answered.
    harness.answer('/channels/infos', { channels: [{ id: 8, type: 'public' }] });
    harness.answer('/message/conversation', { conversation: { id: 7, members: [{ id: 5 }] } });
    const store = harness.inject<Store>(Store);
    store.dispatch(new ChannelAction(ChannelActionType.ADD_CHANNEL, channel));
    return { harness, store, service: harness.inject(SearchService) };
  };

  it('get their chats, each fetched once and kept out of the chat list; those of unknown channels are left out and counted', async () => {
    const { harness, store, service } = setUp();
    const page = await harness.result(service.messages(window));
    if (page instanceof ApiError) throw page;
    // Message 2 comes first, because messages of fetched channels are put before the rest. Message
    // 3 belongs to channel 9 and is left out.
    expect(page.items.map(({ id, chat }) => `${id} in ${chat?.type} ${chat?.id}`)).toEqual([
      '2 in channel 8',
      '1 in channel 7',
      '4 in conversation 7',
      '5 in conversation 7',
    ]);
    expect(page.received).toBe(5);
    // The first request is the search itself. Messages 4 and 5 share a conversation, yet it is
    // asked for once.
    expect(harness.sent.slice(1).map(({ path, form }) => [path, ...Object.values(form)])).toEqual([
      ['/channels/infos', '[8,9]'],
      ['/message/conversation', '7'],
    ]);
    expect(store.selectSignal(selectConversations)()).toEqual([]);
    // A second search finds conversation 7 already remembered by the service, so the number of
    // requests for it stays at one.
    await harness.result(service.messages(window));
    expect(harness.sent.filter(({ path }) => path === '/message/conversation')).toHaveLength(1);
  });

  it('are not passed off as complete when their chats cannot be asked for', async () => {
    const { harness, service } = setUp();
    // Channels 8 and 9 can then not be looked up, and the whole search has to fail instead of
    // giving a shorter page.
    harness.disconnect('/channels/infos');
    expect(await harness.result(service.messages(window))).toBeInstanceOf(ApiError);
  });
});
