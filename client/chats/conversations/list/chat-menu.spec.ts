/*
 * Renders the menu for different kinds of chat and compares the entries on screen, in order, with
 * those expected. Each case supplies a chat; the store stub grants listUsers throughout, so a
 * disabled invitation comes from the chat itself.
 */
import { TestBed } from '@angular/core/testing';
import {
  ChannelInvitePermission,
  ChannelTypeEnum,
  Chat,
  ChatMembership,
  ChatTypeEnum,
} from '@core/models/chats/chat';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { Store } from '@ngrx/store';
import { provideTranslateService } from '@ngx-translate/core';
import { ChatMenuComponent } from './chat-menu.component';

/**
 * The extra fields are spread last and therefore win over the type and membership set here.
 */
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
  ['channel', channel(false), ['markAsUnread', 'inviteMembers', 'leaveChannel']],
  [
    'channel whose managers invite',
    channel(false, { inviteable: ChannelInvitePermission.Manager }),
    ['markAsUnread', '(inviteMembers)', 'leaveChannel'],
  ],
  [
    'own channel',
    channel(true),
    ['markAsUnread', 'inviteMembers', 'editChannel', 'deleteChannel', 'leaveChannel'],
  ],
  [
    'company channel',
    channel(true, { channelType: ChannelTypeEnum.Company }),
    ['markAsUnread', '(inviteMembers)', '(editChannel)', '(deleteChannel)', '(leaveChannel)'],
  ],
  [
    'channel of a contact group',
    channel(true, { groupId: 3 }),
    ['markAsUnread', '(inviteMembers)', 'editChannel', '(deleteChannel)', '(leaveChannel)'],
  ],
])('offers for a %s what can be done to it', async (_, chat, expected) => {
  // No entry is run, so the chat actions can be an empty object.
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: ChatActionsService, useValue: {} },
      { provide: Store, useValue: { selectSignal: () => () => ({ listUsers: true }) } },
    ],
  });
  const fixture = TestBed.createComponent(ChatMenuComponent);
  fixture.componentRef.setInput('chat', chat);
  // Both inputs are required and must be set before the first rendering, which opens the menu at
  // the anchor.
  fixture.componentRef.setInput('anchor', document.body);
  await fixture.whenStable();
  // Searches the whole document, so entries are found even if the menu renders outside the
  // fixture's element.
  const entries = [...document.querySelectorAll('[role=menuitem]')].map((entry) => {
    // Without translations the pipe yields the key itself, whose last part is the entry's name.
    const name = entry.textContent.trim().split('.').at(-1)!;
    return entry.matches('[aria-disabled=true]') ? `(${name})` : name;
  });
  expect(entries).toEqual(['notifications', 'exportMessages', ...expected]);
  // Takes this menu away before the next case searches the document.
  fixture.destroy();
});
