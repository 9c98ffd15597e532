import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { ChatTypeEnum } from '@core/models/chats/chat';
import { Message, MessageTextStyle, MessageTypeEnum } from '@core/models/chats/message';
import { ApiError } from '@core/request/api-error';
import { MessageFactory } from './message-factory';
import { MessageService } from './message.service';
import { ApiHarness, type CallRow, testCalls } from '../testing/api-harness';
import { FakeEncryption, channel, chat, chatFakes, conversation, user } from '../testing/chat-fakes';

const since = new Date(1_700_000_000_900);
const ofMessage = (
  path: string,
  call: (s: MessageService) => ReturnType<MessageService['like']>,
): CallRow<MessageService> => [call, path, { message_id: '9' }];

const keylessMembers = JSON.stringify(
  [5, 1].map((id) => ({ id, key: null, signature: null, expiry: null, userVerified: false })),
);

testCalls(
  MessageService,
  {
    getConversations: [
      (s) => s.getConversations({ limit: 30, offset: 0, archive: false, since }),
      '/message/conversations',
      {
        limit: '30',
        offset: '0',
        archive: 'false',
        timestamp: '1700000000',
        sorting: '["favorite_desc","last_action_desc"]',
      },
    ],
    getConversation: [(s) => s.getConversation(7), '/message/conversation', { conversation_id: '7' }],
    'upgradeConversationEncryption without encryption': [
      (s) => s.upgradeConversationEncryption(chat(ChatTypeEnum.Conversation, { members: [user(5)] })),
      '/message/upgradeConversationEncryption',
      { conversation_id: '7', users: keylessMembers },
      { setUp: (harness) => (harness.session.company.settings.encryption = false) },
    ],
    checkConversationForUpgrade: [
      (s) => s.checkConversationForUpgrade(7),
      '/message/encryptionUpgradeAvailable',
      { conversation_id: '7' },
    ],
    archiveConversation: [
      (s) => s.archiveConversation(7),
      '/message/archiveConversation',
      { conversation_id: '7' },
    ],
    'setFavorite for a channel': [
      (s) => s.setFavorite(channel, true),
      '/message/set_favorite',
      { channel_id: '7', favorite: 'true' },
    ],
    'setFavorite for a conversation': [
      (s) => s.setFavorite(conversation, false),
      '/message/set_favorite',
      { conversation_id: '7', favorite: 'false' },
    ],
    markChatAsUnread: [
      (s) => s.markChatAsUnread(ChatTypeEnum.Channel, 7),
      '/message/mark_chat_as_unread',
      { chat_type: 'channel', chat_id: '7' },
    ],
    availableContacts: [
      (s) => s.availableContacts('ad'),
      '/message/availableContacts',
      { search: 'ad', sorting: 'first_name_asc', limit: '1000' },
    ],
    listChatMembersNotHavingKeys: [
      (s) => s.listChatMembersNotHavingKeys(ChatTypeEnum.Conversation, 7),
      '/message/list_chat_members_not_having_keys',
      { type: 'conversation', type_id: '7' },
    ],
    enableNotifications: [
      (s) => s.enableNotifications(channel),
      '/push/enable_notifications',
      { type: 'channel', content_id: '7' },
    ],
    disableNotifications: [
      (s) => s.disableNotifications(channel, 3600),
      '/push/disable_notifications',
      { type: 'channel', content_id: '7', duration: '3600' },
    ],
    getMessages: [
      (s) => s.getMessages(conversation),
      '/message/content',
      {
        conversation_id: '7',
        source: 'conversation',
        limit: '15',
        offset: '0',
        order_by_timestamp: 'DESC',
        preview: 'false',
        fields: '',
        only_messages_having_files: 'false',
      },
    ],
    'getMessages between two times': [
      (s) =>
        s.getMessages(channel, {
          limit: 0,
          since,
          before: 1_700_000_001.5,
          order: 'asc',
          preview: true,
          fields: ['id', 'text'],
          onlyWithFiles: true,
        }),
      '/message/content',
      {
        channel_id: '7',
        source: 'channel',
        before_timestamp: '1700000001.5',
        timestamp: '1700000000',
        limit: '0',
        offset: '0',
        order_by_timestamp: 'ASC',
        preview: 'true',
        fields: 'id,text',
        only_messages_having_files: 'true',
      },
    ],
    getMessagesInfos: [(s) => s.getMessagesInfos([9]), '/message/infos', { message_ids: '[9]' }],
    'getMessagesInfos of some fields': [
      (s) => s.getMessagesInfos([9], ['id', 'deleted']),
      '/message/infos',
      { message_ids: '[9]', fields: '["id","deleted"]' },
    ],
    send: [
      (s) =>
        s.send({
          target: ChatTypeEnum.Conversation,
          chatId: 7,
          text: 'a1',
          files: [3],
          links: ['https://a.test'],
          longitude: 'b1',
          latitude: 'c1',
          encrypted: true,
          iv: 'd1',
          verification: 'e1',
          type: MessageTypeEnum.Location,
          replyTo: 8,
          isForwarded: true,
          metaInfo: { v: 1, style: MessageTextStyle.Markdown },
        }),
      '/message/send',
      {
        target: 'conversation',
        conversation_id: '7',
        text: 'a1',
        files: '[3]',
        url: '["https://a.test"]',
        longitude: 'b1',
        latitude: 'c1',
        encrypted: 'true',
        iv: 'd1',
        verification: 'e1',
        type: 'location',
        reply_to: '8',
        is_forwarded: 'true',
        metainfo: '{"v":1,"style":"md"}',
      },
    ],
    sendMegolm: [
      (s) => s.sendMegolm({ chat: channel, payload: { ciphertext: 'x' }, verification: 'e1' }),
      '/message/send',
      {
        target: 'channel',
        channel_id: '7',
        messagePayload: '{"ciphertext":"x"}',
        encrypted: 'true',
        verification: 'e1',
        type: 'text',
      },
    ],
    hash: [(s) => s.hash('h1'), '/message/hash', { hash: 'h1' }],
    delete: ofMessage('/message/delete', (s) => s.delete(9)),
    like: ofMessage('/message/like', (s) => s.like(9)),
    unlike: ofMessage('/message/unlike', (s) => s.unlike(9)),
    flag: ofMessage('/message/flag', (s) => s.flag(9)),
    unflag: ofMessage('/message/unflag', (s) => s.unflag(9)),
    cancelLiveLocation: ofMessage('/message/cancel_live_location', (s) => s.cancelLiveLocation(9)),
    getMessageSeenCount: [
      (s) => s.getMessageSeenCount(9),
      '/message/get_message_seen_users_count',
      { message_id: '9' },
    ],
    listMessageLikes: [
      (s) => s.listMessageLikes(9, 20, 10),
      '/message/list_likes',
      { message_id: '9', offset: '20', limit: '10' },
    ],
    listFlaggedMessages: [
      (s) => s.listFlaggedMessages(channel),
      '/message/list_flagged_messages',
      { type: 'channel', type_id: '7', offset: '0', limit: '100' },
    ],
    listMessageSeenUsers: [
      (s) => s.listMessageSeenUsers(9),
      '/message/list_message_seen_users',
      { message_id: '9', offset: '0', limit: '100' },
    ],
    listUsersLocations: [
      (s) => s.listUsersLocations(7, ChatTypeEnum.Channel),
      '/message/users_locations',
      { channel_id: '7' },
    ],
    updateLiveLocation: [
      (s) => s.updateLiveLocation('9.73', '52.37', 9),
      '/message/update_live_location',
      { longitude: '9.73', latitude: '52.37', message_id: '9' },
    ],
  },
  chatFakes(),
);

describe('message pages', () => {
  const records = Array.from({ length: 15 }, (_, id) => ({
    id: id + 1,
    ...(id !== 3 && id !== 8 && { sender: {} }),
  }));

  it('number and count what the server sent, not what was kept', async () => {
    const harness = new ApiHarness(chatFakes()).answer('/message/content', { messages: records });
    const page = await harness.result(harness.inject(MessageService).getMessages(channel, { offset: 30 }));
    if (page instanceof ApiError) throw page;
    expect(page.received).toBe(15);
    expect(page.items.map(({ index }) => index)).toEqual(Array.from({ length: 13 }, (_, at) => 45 - at));
  });

  it('are empty only by an answer that says so', async () => {
    const harness = new ApiHarness(chatFakes()).answer('/message/content', { messages: [] });
    const service = harness.inject(MessageService);
    expect(await harness.result(service.getMessages(channel))).toEqual({ items: [], received: 0 });
    vi.spyOn(console, 'error').mockReturnValue();
    harness.answer('/message/content', { messages: [null] });
    expect(await harness.result(service.getMessages(channel))).toBeInstanceOf(ApiError);
    expect(await harness.disconnect('/message/content').result(service.getMessages(channel))).toBeInstanceOf(
      ApiError,
    );
  });

  it('of conversations leave out those that nobody is in', async () => {
    const conversations = [{ id: 4, members: [{ id: 2 }] }, { id: 5, members: [] }, { id: 6 }];
    const harness = new ApiHarness(chatFakes()).answer('/message/conversations', { conversations });
    expect(await harness.result(harness.inject(MessageService).getConversations())).toMatchObject({
      items: [{ id: 4 }],
      received: 3,
    });
  });

  it('are built with the chat of each message when it is asked for by its id', async () => {
    const sender = {};
    const messages = [
      { id: 1, channel_id: 7, conversation_id: 0, sender },
      { id: 2, channel_id: 0, conversation_id: 7, sender },
      { id: 3, channel_id: 8, conversation_id: 0, sender },
    ];
    const harness = new ApiHarness(chatFakes()).answer('/message/infos', { messages });
    const build = vi.spyOn(TestBed.inject(MessageFactory), 'createAll');
    const found = await harness.result(
      harness.inject(MessageService).getMessagesByIds([1, 2, 3], [channel, conversation]),
    );
    expect(found).toMatchObject([{ id: 1 }, { id: 2 }]);
    expect(build.mock.calls.map(([[{ id }], chat]) => [id, chat])).toEqual([
      [1, channel],
      [2, conversation],
    ]);
  });

  it('refuses to look up more than 100 messages at once', async () => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    const harness = new ApiHarness(chatFakes());
    expect(
      await harness.result(harness.inject(MessageService).getMessagesInfos(Array<number>(101).fill(1))),
    ).toEqual([]);
    expect(harness.sent).toEqual([]);
    expect(warn).toHaveBeenCalledWith(expect.stringContaining('101'));
  });
});

describe('keys of a conversation', () => {
  const create = '/message/createEncryptedConversation';
  const setUp = () => {
    const encryption = new FakeEncryption();
    const harness = new ApiHarness(chatFakes(encryption)).answer(create, {
      conversation: { id: 12, members: [{ id: 5 }] },
    });
    return { encryption, harness, service: harness.inject(MessageService) };
  };

  it('are wrapped for every member, the own copy last and for good', async () => {
    const { encryption, harness, service } = setUp();
    expect(await harness.result(service.createConversation([user(5), user(6)]))).toMatchObject({ id: 12 });
    expect(encryption.signed).toEqual(['5 new 5,6,1 2592000', '6 new 5,6,1 2592000', '1 new 5,6,1 ']);
    const { members, unique_identifier: identifier } = harness.sent.at(-1)!.form;
    expect(identifier).toMatch(/^[A-Za-z0-9]{32}$/);
    expect(members).toBe(
      '[{"id":5,"key":"copy 5","signature":"sig","expiry":2592000,"userVerified":true},' +
        '{"id":6,"key":"copy 6","signature":"sig","expiry":2592000,"userVerified":true},' +
        '{"id":1,"key":"copy 1","signature":"sig","userVerified":true}]',
    );
    expect(harness.dialogs).toEqual([]);
  });

  it('go to a member nobody vouched for only when the user continues', async () => {
    const { harness, service } = setUp();
    harness.reaction = 'Cancel';
    expect(await harness.result(service.createConversation([user(66)]))).toBeNull();
    const known = chat(ChatTypeEnum.Conversation, { members: [user(66)] });
    expect(await harness.result(service.upgradeConversationEncryption(known))).toBe(false);
    expect(harness.sent.map(({ path }) => path)).toEqual(['/users/infos', '/users/infos']);
    harness.answer('/users/infos', { users: [{ id: 66, public_key: 'other', public_signing_key: 'other' }] });
    expect(await harness.result(service.createConversation([user(66)]))).toBeNull();
    harness.session.company.settings.encryption = false;
    expect(await harness.result(service.createConversation([user(66)]))).toBeNull();
    const reasons = harness.dialogs.map((text) => text.split('.').at(-1));
    expect(reasons).toEqual(['message', 'message', 'invalid', 'message']);
    harness.session.company.settings.encryption = true;
    harness.reaction = 'Continue';
    expect(await harness.result(service.createConversation([user(66)]))).toMatchObject({ id: 12 });
  });

  it('are wrapped for the present keys of the members, whatever their records hold', async () => {
    const { encryption, harness, service } = setUp();
    const wrapped = vi.spyOn(encryption, 'encryptAndSignKey');
    harness.answer('/users/infos', { users: [{ id: 5, public_key: 'new' }] });
    for (const former of ['', 'old']) {
      expect(await harness.result(service.createConversation([user(5, former)]))).toMatchObject({ id: 12 });
      expect(wrapped.mock.lastCall![0].receiver.id).toBe(1);
      expect(wrapped.mock.calls.at(-2)![0].receiver.publicKey).toBe('new');
    }
    harness.refuse('invalid_request', '/users/infos');
    expect(await harness.result(service.createConversation([user(5)]))).toBeInstanceOf(ApiError);
    expect(harness.sent.at(-1)!.path).toBe('/users/infos');
  });

  it('are made for everybody in an upgrade', async () => {
    const { harness, service } = setUp();
    harness.answer('/users/infos', {
      users: [
        { id: 5, public_key: 'a' },
        { id: 6, public_key: 'b' },
      ],
    });
    harness.answer('/message/upgradeConversationEncryption', { success: true });
    // 99 has left the organisation: no record of them comes, but they are still a member.
    const half = chat(ChatTypeEnum.Conversation, { members: [user(5), user(6, ''), user(99, '')] });
    expect(await harness.result(service.upgradeConversationEncryption(half))).toBe(true);
    expect(harness.sent.map(({ path }) => path)).toEqual([
      '/users/infos',
      '/message/upgradeConversationEncryption',
    ]);
    expect(harness.sent[0].form).toEqual({ user_ids: '[5,6,99]', withkey: 'true' });
    const copies = JSON.parse(harness.sent[1].form.users) as { id: number; key: string | null }[];
    expect(copies.map(({ id, key }) => `${id} ${key}`)).toEqual([
      '5 copy 5',
      '6 copy 6',
      '99 null',
      '1 copy 1',
    ]);
  });
});

it('opens the chat of a message at the message, and takes no step within that chat', () => {
  const navigate = vi.fn(() => Promise.resolve(true));
  const router = { navigate, url: '/chats', currentNavigation: () => null as object | null };
  const service = new ApiHarness([...chatFakes(), { provide: Router, useValue: router }]).inject(
    MessageService,
  );
  const message = Object.assign(new Message(), { id: 9, channel_id: 7, conversation_id: 0, microTime: 5 });
  for (const url of ['/chats', '/chats/messages/channel/7?messageId=8']) {
    router.url = url;
    service.showMessageInChat(message);
    expect(navigate).toHaveBeenLastCalledWith(['/chats/messages/channel', 7], {
      queryParams: { messageId: 9, messageMicroTime: 5 },
      queryParamsHandling: 'merge',
      replaceUrl: url !== '/chats',
    });
  }
  // Somebody who goes elsewhere meanwhile gets there.
  router.currentNavigation = () => ({});
  service.resetSearchedMessageId();
  expect(navigate).toHaveBeenCalledTimes(2);
});
