import { User } from '@core/models/people/user';
import { ChatTypeEnum } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { ServerClockService } from '@core/request/server-clock.service';
import { firstValueFrom } from 'rxjs';
import { MessagingHarness, conversation } from '../testing/messaging-harness';
import { ChatActionsService } from './chat-actions.service';
import { ChatService } from './chat.service';

const { Conversation } = ChatTypeEnum;

describe('ChatActionsService', () => {
  let harness: MessagingHarness;
  let chats: ChatService;
  let actions: ChatActionsService;

  beforeEach(() => {
    harness = new MessagingHarness();
    chats = harness.inject(ChatService);
    actions = harness.inject(ChatActionsService);
    harness.list(conversation(5), conversation(6));
  });

  it("sorts the chat in which the user writes by the server's time", () => {
    const time = new Date(7);
    vi.spyOn(harness.inject(ServerClockService), 'toServerTime').mockReturnValue(time);
    actions.noteWriting(conversation(5));
    expect(chats.findChat(5, Conversation)).toMatchObject({ lastAction: time, lastActivity: time });
  });

  it('says why there is no conversation, and adds the one that was made', async () => {
    const create = (members: User[] = []) => firstValueFrom(actions.createConversation(members));
    for (const [code, message] of [
      ['no_permission', 'NoPermissionCreateChat'],
      ['invalid_access_key_signature', 'dashboard.chats.chatKeySignature.missingOrInvalid'],
      ['other', 'Unknown'],
    ]) {
      harness.server.createConversation = () => new ApiError().deserialize({ short_message: code });
      expect(await create()).toBeNull();
      expect(harness.questions.at(-1)?.key).toBe(message);
    }
    harness.server.createConversation = () =>
      new ApiError().deserialize({ short_message: 'access_to_user_not_allowed' });
    harness.server.infos = () => [];
    expect(await create([Object.assign(new User(), { id: 9 })])).toBeNull();
    expect(harness.questions.at(-1)?.key).toBe('dashboard.departedPeople.message');
    harness.server.createConversation = () => conversation(8);
    expect(await create()).toBe(chats.findChat(8, Conversation));
  });

  it('archives a chat only when the server did', async () => {
    const open = chats.findChat(5, Conversation)!;
    chats.setActiveChat(open);
    harness.server.archiveConversation = () => new ApiError();
    await firstValueFrom(actions.archiveConversation(open));
    expect(chats.activeChat).toBe(open);
    expect(harness.questions.map(({ key }) => key)).toEqual(['RequestFailed']);
    harness.server.archiveConversation = () => true;
    await firstValueFrom(actions.archiveConversation(open));
    expect(chats.activeChat).toBeNull();
    expect(chats.conversations.map(({ id }) => id)).toEqual([6]);
  });
});
