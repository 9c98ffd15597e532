/*
 * Checks how ChatKeyCareService and MissingKeysService treat a chat's key, with the encryption,
 * server and push layers replaced by fakes. The fakes are created once and shared by all tests,
 * while the chat and the injector are set up anew before each. A test therefore sets the answers
 * it depends on, and one that counts calls may first have to clear those of an earlier test.
 * Outcomes are read from the chat, which the faked ChatService changes in place, and from the
 * calls that reached the faked server services.
 */
import { TestBed } from '@angular/core/testing';
import { ApiNotificationsService } from '@api/account/api-notifications.service';
import { ChannelsService } from '@api/channels/channels.service';
import { MessageService } from '@api/messages/message.service';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { NotificationType } from '@core/models/server/server-notification';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { KeySignatureStatusEnum as Status } from '@crypto/encryption-records';
import { EncryptionService } from '@crypto/encryption.service';
import { KeyHandlerService } from '@crypto/chat-keys/key-handler.service';
import { SecurityService } from '@crypto/security.service';
import { ChatService } from '@messaging/chats/chat.service';
import { EventResponseService } from '@api/calendar/event-response.service';
import { EventsService } from '@api/calendar/events.service';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ChatMessagesSidebarService } from '@messaging/chats/chat-messages-sidebar.service';
import { ChannelSocketService } from '@messaging/events/channel-socket.service';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { SocketService } from '@messaging/events/socket.service';
import { NEVER, of } from 'rxjs';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { ChatKeyCareService } from './chat-key-care.service';
import { MissingKeysService } from './missing-keys.service';

const bytes = (text: string) => new TextEncoder().encode(text);
/** A source of push events in which nothing happens. */
const silent = new Proxy({}, { get: (_, name: string) => (name.endsWith('$') ? NEVER : undefined) });

describe('keys of the open chat', () => {
  // Reassigned before each test. The faked changeChat reads this variable when it is called, so it
  // changes the chat of the running test.
  let chat: Chat;
  // A stored key opens only when its text starts with "good"; anything else gives null, like a key
  // that cannot be decrypted. The re-signed key "good again" therefore opens too.
  const encryption = {
    checkAccessKeySignatureForChat: vi.fn(),
    decryptSecret: vi.fn(async (key: string) => (key.startsWith('good') ? bytes(key) : null)),
    getCurrentUserEncryptionInfo: async () => ({ id: 1 }),
    encryptAndSignKey: vi.fn(async () => ({ encrypted: 'good again', signature: 's' })),
  };
  // Both need a return value from the test before use, and it has to be an observable because the
  // service passes it to firstValueFrom.
  const security = { resetKey: vi.fn(), setPersonalAccessKeys: vi.fn() };
  const notifications = { get: vi.fn(), count: () => of(null), delete: vi.fn(() => of(true)) };
  /** The keys reach only the member 2. */
  const handler = {
    // Echoes the member's id as the id of the missing channel, so that sendMissingKeys can tell
    // from its argument whom the keys are for: member 2 gives [2] and succeeds, member 3 gives [3]
    // and fails.
    getMissingKeys: async (userId: number) => ({ channels: [userId], conversations: [] }),
    sendMissingKeys: async ({ channels }: { channels: number[] }) => channels[0] === 2,
  };
  // Returns undefined until a test gives it an implementation; signAhead then falls back to the
  // chat it was handed.
  const findChat = vi.fn();

  beforeEach(() => {
    chat = Object.assign(new Chat(), {
      id: 5,
      type: ChatTypeEnum.Conversation,
      encrypted: true,
      key: 'good',
    });
    // The two services under test are not listed, so the injector builds the real ones on top of
    // these fakes.
    TestBed.configureTestingModule({
      providers: [
        { provide: EncryptionService, useValue: encryption },
        { provide: SecurityService, useValue: security },
        { provide: KeyHandlerService, useValue: handler },
        { provide: ApiNotificationsService, useValue: notifications },
        {
          provide: MessageService,
          useValue: {
            listChatMembersNotHavingKeys: () => of([2, 3, 4].map((id) => Object.assign(new User(), { id }))),
          },
        },
        ...[ChannelsService, EventsService, EventResponseService, ChatMessagesSidebarService].map(
          (provide) => ({ provide, useValue: {} }),
        ),
        ...[SocketService, ObjectChangeSocketService, ChannelSocketService, SocketConnectionService].map(
          (provide) => ({ provide, useValue: silent }),
        ),
        { provide: GlobalDialogMessageService, useValue: { showToastError: vi.fn() } },
        {
          provide: TolvarinService,
          useValue: { userInfo: { id: 1 }, company: { settings: { encryption: true } } },
        },
        {
          provide: ChatService,
          useValue: {
            findChat,
            // Ignores the chat it is handed and merges the change into the shared one, so
            // assertions can read the result directly from `chat`.
            changeChat: (_: Chat, change: (latest: Chat) => Partial<Chat>) =>
              Object.assign(chat, change(chat)),
          },
        },
      ],
    });
  });

  it('says whether the key was really asked for', async () => {
    const care = TestBed.inject(ChatKeyCareService);
    security.resetKey.mockReturnValue(of(new ApiError()));
    // Array elements are evaluated in order, so keyRequested is read after the request has
    // finished. An ApiError is not `true`, hence the flag keeps its null.
    expect([await care.requestKey(chat), chat.keyRequested]).toEqual([false, null]);
    security.resetKey.mockReturnValue(of(true));
    expect([await care.requestKey(chat), chat.keyRequested]).toEqual([true, true]);
  });

  it('signs a key again only while its signature holds, and changes the chat only when the server took it', async () => {
    const care = TestBed.inject(ChatKeyCareService);
    // Without an expiry that differs from null the check would return true at once and never look
    // at the signature. The other value shows whether a later update cleared the request.
    Object.assign(chat, { keyExpiryTimestamp: 99, keyRequested: true });
    encryption.checkAccessKeySignatureForChat.mockResolvedValue({ accessKeySignature: Status.Invalid });
    expect(await care.checkForSignatureUpdate(chat)).toBe(false);
    encryption.checkAccessKeySignatureForChat.mockResolvedValue({ accessKeySignature: Status.Valid });
    // The signature holds but the server refuses the new one. The key, its expiry and the request
    // flag must all survive, since changeChat runs only after a result of `true`.
    security.setPersonalAccessKeys.mockReturnValue(of(new ApiError()));
    await care.checkForSignatureUpdate(chat);
    expect([chat.key, chat.keyExpiryTimestamp, chat.keyRequested]).toEqual(['good', 99, true]);
    // Now the server accepts, so the chat takes the newly encrypted key, loses its expiry and no
    // longer counts as requested.
    security.setPersonalAccessKeys.mockReturnValue(of(true));
    await care.checkForSignatureUpdate(chat);
    expect([chat.key, chat.keyExpiryTimestamp, chat.keyRequested]).toEqual(['good again', null, null]);
  });

  it('signs the keys of unopened chats ahead, each once, unless it is too late or not needed', async () => {
    const care = TestBed.inject(ChatKeyCareService);
    encryption.checkAccessKeySignatureForChat.mockResolvedValue({ accessKeySignature: Status.Valid });
    // The mock still holds the calls of the previous test, which would spoil the count below.
    // Answering with an error also shows that a key is tried once even when signing it fails.
    security.setPersonalAccessKeys.mockClear().mockReturnValue(of(new ApiError()));
    // Expiry is compared in seconds since 1970, so 99 is long over and Infinity is later than any
    // current time.
    const [past, future] = [99, Infinity];
    // The index becomes the id. Chat 0 has no expiry, 2 has no key and 4 has expired, so none of
    // them is due. Chats 1 and 3 are due, but 3 is dropped later because its key has changed by
    // then.
    const others = [null, future, future, future, past].map((keyExpiryTimestamp, id) =>
      Object.assign(new Chat(), chat, { id, key: id === 2 ? '' : `good ${id}`, keyExpiryTimestamp }),
    );
    // The fourth is opened, and gets a better key, while the others are signed.
    findChat.mockImplementation((id: number) =>
      id === 3
        ? Object.assign(new Chat(), others[3], { key: 'good new', keyExpiryTimestamp: null })
        : others[id],
    );
    // The first call records the due keys before its first await, so the second one, started right
    // after it, finds nothing left to sign.
    await Promise.all([care.signAhead(others), care.signAhead(others)]);
    // For conversations the map of keys is the second argument, the first being null. A single
    // call that holds only chat 1 is expected.
    expect(security.setPersonalAccessKeys.mock.calls.map(([, keys]) => [...keys.keys()])).toEqual([[1]]);
  });

  it('hands keys to members who asked, and takes away only the requests that were served', async () => {
    const request = (id: number, userId: number) => ({
      id,
      type: NotificationType.KeyRequest,
      content: Object.assign(new User(), { id: userId }),
    });
    // Member 9 has asked but is not among the members without keys (2, 3 and 4), so that request
    // is left out. Member 4 lacks the key but has not asked, and so does not appear either.
    notifications.get.mockReturnValue(of([request(21, 2), request(31, 3), request(91, 9)]));
    const keys = TestBed.inject(MissingKeysService);
    const requests = await keys.listRequests(chat);
    expect(requests.map(({ content }) => (content as User).id)).toEqual([2, 3]);

    await keys.serve(requests);
    // Both requests were served at once, yet only member 2 received the keys. Request 21 is
    // deleted, while 31 stays so that it can be tried again.
    expect(notifications.delete.mock.calls).toEqual([[21]]);
  });
});
