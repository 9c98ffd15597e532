/*
 * Runs list methods of many services against a harness with no scripted answers and expects an
 * empty list from each. The rows pair a service with its calls; the loop injects the service, runs
 * the calls one after another and takes the list out of the answer.
 */
import type { Type } from '@angular/core';
import { EMPTY, type Observable } from 'rxjs';
import { expect, it } from 'vitest';
import { ApiNotificationsService } from './account/api-notifications.service';
import { BroadcastsService } from './broadcasts/broadcasts.service';
import { ChannelsService } from './channels/channels.service';
import { ManageService } from './manage/manage.service';
import { MessageService } from './messages/message.service';
import { TagsService } from './messages/tags.service';
import { PollEdits } from './surveys/poll-edits';
import { SurveyService } from './surveys/survey.service';
import { ApiHarness } from './testing/api-harness';
import { channel, chatFakes } from './testing/chat-fakes';
import { GroupsService } from './users/groups.service';
import { UsersService } from './users/users.service';

/**
 * The service type is inferred for each row, so the calls are checked against it. The cast to any
 * then lets rows of different services share one array.
 */
const of = <S>(service: Type<S>, ...calls: ((service: S) => Observable<unknown>)[]) =>
  [service, calls] as [Type<any>, ((service: any) => Observable<unknown>)[]];

it('takes a list that the server leaves out for an empty one', async () => {
  // EMPTY completes at once without a value, so no poll edit reaches the survey service during the
  // test.
  const harness = new ApiHarness([
    ...chatFakes(),
    SurveyService,
    { provide: PollEdits, useValue: { pollEdited$: EMPTY } },
  ]);
  const rows = [
    of(ApiNotificationsService, (s) => s.get()),
    of(
      BroadcastsService,
      (s) => s.list(),
      (s) => s.listMembers(2),
      (s) => s.content(2),
    ),
    of(ChannelsService, (s) => s.visible()),
    of(GroupsService, (s) => s.listMembers(4)),
    of(
      ManageService,
      (s) => s.getChannels(3),
      (s) => s.listChannelMembers(3, 7),
      (s) => s.listGroupsByUser(3, [5]),
      (s) => s.getCommunicationlimitsGroupsofGroup(3, 4),
      (s) => s.listFederationServers(3),
    ),
    of(
      MessageService,
      (s) => s.getConversations(),
      (s) => s.getMessages(channel),
    ),
    of(
      SurveyService,
      (s) => s.listInvitedUsers(2),
      (s) => s.listParticipants(2),
    ),
    of(TagsService, (s) => s.listing()),
    of(
      UsersService,
      (s) => s.grouped(3),
      (s) => s.listOnlineUsers([5]),
      (s) => s.availableRoles(3),
      (s) => s.listRegisterLink(3),
    ),
  ];
  for (const [service, calls] of rows)
    for (const call of calls) {
      const answer = await harness.result(call(harness.inject(service)));
      // A method answers with a bare array or with a page that holds the array in items.
      const items = Array.isArray(answer) ? answer : (answer as { items: unknown }).items;
      // The source text of the call is the failure message, which tells the rows apart.
      expect(items, String(call)).toEqual([]);
    }
});
