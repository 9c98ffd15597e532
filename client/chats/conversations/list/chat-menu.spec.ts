import { TestBed } from '@angular/core/testing';
import { ChannelTypeEnum, Chat, ChatMembership, ChatTypeEnum } from '@core/models/chats/chat';
import { ChatService } from '@messaging/chats/chat.service';
import { provideTranslateService } from '@ngx-translate/core';
import { ChatMenuComponent } from './chat-menu.component';

const channel = (mayManage: boolean, more: Partial<Chat> = {}, isMember = true) =>
  Object.assign(new Chat(), {
    type: ChatTypeEnum.Channel,
    membership: Object.assign(new ChatMembership(), { isMember, mayManage }),
    ...more,
  });

// An entry in brackets is shown, but cannot be chosen.
it.each<[string, Chat, string[]]>([
  [
    'conversation',
    Object.assign(new Chat(), { type: ChatTypeEnum.Conversation }),
    ['markAsUnread', 'archiveConversation'],
  ],
  ['channel of others', channel(false, {}, false), ['markAsUnread']],
  ['channel', channel(false), ['markAsUnread', 'leaveChannel']],
  ['own channel', channel(true), ['markAsUnread', 'deleteChannel', 'leaveChannel']],
  [
    'company channel',
    channel(true, { channelType: ChannelTypeEnum.Company }),
    ['markAsUnread', '(deleteChannel)', '(leaveChannel)'],
  ],
  ['channel of a contact group', channel(false, { groupId: 3 }), ['markAsUnread', '(leaveChannel)']],
])('offers for a %s what can be done to it', async (_, chat, expected) => {
  TestBed.configureTestingModule({
    providers: [provideTranslateService(), { provide: ChatService, useValue: {} }],
  });
  const fixture = TestBed.createComponent(ChatMenuComponent);
  fixture.componentRef.setInput('chat', chat);
  fixture.componentRef.setInput('anchor', document.body);
  await fixture.whenStable();
  const entries = [...document.querySelectorAll('[role=menuitem]')].map((entry) => {
    const name = entry.textContent.trim().split('.').at(-1)!;
    return entry.matches('[aria-disabled=true]') ? `(${name})` : name;
  });
  expect(entries).toEqual(['notifications', 'exportMessages', ...expected]);
  fixture.destroy();
});
