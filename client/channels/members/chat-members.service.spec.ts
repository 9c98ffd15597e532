import { TestBed } from '@angular/core/testing';
import { ChannelsService } from '@api/channels/channels.service';
import { GroupsService } from '@api/users/groups.service';
import { ChannelMembersFilter, ChatHistorySharingTypes, CryptoProperties } from '@core/models/chats/chat';
import { User } from '@core/models/people/user';
import { UserGroup } from '@core/models/people/user-group';
import { UserSettings } from '@core/models/people/user-settings';
import { ApiError } from '@core/request/api-error';
import { KeySignatureFailureReasons, KeySignatureStatusEnum } from '@crypto/encryption-records';
import { Dialogs } from '@kit/modal/dialogs';
import { MembershipRequestNoticeService } from '@messaging/notifications/membership-request-notice.service';
import { MegolmEncryption } from '@messaging/sending/megolm-encryption';
import { MessagingHarness, channel } from '@messaging/testing/messaging-harness';
import { BehaviorSubject, type Observable, Subject, firstValueFrom, of } from 'rxjs';
import { beforeEach, expect, it, vi } from 'vitest';
import { ChannelInvitationsService } from './channel-invitations.service';
import { ChatMembersService, NOBODY_NEW } from './chat-members.service';

const { Members, MembershipPending, MembershipRequested } = ChannelMembersFilter;
const { Valid, Invalid, NoSignatureAttached } = KeySignatureStatusEnum;
const { Expired, SignatureInvalid, NoSignature } = KeySignatureFailureReasons;
const people = (from: number, count: number) =>
  Array.from({ length: count }, (_, index) => Object.assign(new User(), { id: from + index }));
const group = (id: number) => Object.assign(new UserGroup(), { id });

let harness: MessagingHarness;
let service: ChatMembersService;
let requests: { id: number; offset: number; filter: string; search?: string; answer: Subject<unknown> }[];
const api = {
  members: (id: number, listing: any) =>
    requests[requests.push({ id, ...listing, answer: new Subject() }) - 1].answer,
  infos: (id: number) => of(channel(id, { name: 'boats' })),
  createChannelInvite: vi.fn((..._: unknown[]) => of(true)),
  getAllChannelMembers: vi.fn(async () => [] as User[] | ApiError),
  confirmMembershipRequest: vi.fn<(...args: unknown[]) => Observable<unknown>>(),
};
const listMembers = vi.fn<(id: number, limit: number, offset: number) => Observable<unknown>>();
const shareHistory = vi.fn(async () => undefined);

function answer(items: User[] | ApiError, received?: number, request = requests.at(-1)!): void {
  request.answer.next(items instanceof ApiError ? items : { items, received: received ?? items.length });
  request.answer.complete();
}
const shown = () => service.members$.value.map(({ id }) => id);
const create = () => TestBed.runInInjectionContext(() => new ChatMembersService());

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, 'error').mockReturnValue();
  requests = [];
  harness = new MessagingHarness([
    { provide: ChannelsService, useValue: api },
    { provide: GroupsService, useValue: { listMembers } },
    { provide: MegolmEncryption, useValue: { megolmShareHistoryWithUsers: shareHistory } },
  ]);
  const userSettings = new UserSettings();
  Object.assign(harness.session, { userSettings, userSettings$: new BehaviorSubject(userSettings) });
  service = create();
});

it('pages on past the own record, retries a failed page, and serves known pages from the cache', () => {
  service.init(channel(5), Members);
  answer(people(2, 39), 40);
  service.loadNext();
  answer(new ApiError());
  expect([shown().length, service.hasFailed$.value, service.isLoading$.value]).toEqual([39, true, false]);
  service.loadNext();
  answer(people(41, 3));

  service.init(channel(5), MembershipRequested);
  service.init(channel(5), Members);
  service.loadNext();
  service.loadNext();
  expect(requests.map(({ offset }) => offset)).toEqual([0, 40, 40, 0]);
  expect(shown()).toEqual(people(2, 42).map(({ id }) => id));
});

it('drops answers for a former chat or term, and keeps the term when people or their rights change', () => {
  service.init(channel(5), Members);
  service.init(channel(6), Members);
  service.setSearch('be');
  answer(people(3, 1));
  for (const late of requests.slice(0, 2)) answer(people(7, 2), 2, late);
  expect([shown(), service.isLoading$.value]).toEqual([[3], false]);

  for (const event of ['channel_members_joined', 'channel_modified'])
    for (const id of [5, 6]) harness.raise(event, { channel: { id } });
  const again = { id: 6, offset: 0, search: 'be' };
  expect(requests.slice(3)).toMatchObject([again, again]);
});

it('confirms a request, and changes nothing after a refusal', async () => {
  const [user] = people(2, 1);
  service.init(channel(5, { key: 'wrapped' }), MembershipRequested);
  answer([user]);
  const refusal = Object.assign(new ApiError(), { shortMessage: 'invalid_access_key_signature' });
  api.confirmMembershipRequest.mockReturnValueOnce(of(refusal)).mockReturnValueOnce(of(true));

  // The channel's key may be that of another chat, and the user does not want to risk it.
  vi.spyOn(TestBed.inject(ChannelInvitationsService), 'mayHandOnKey').mockResolvedValueOnce(false);
  expect(await firstValueFrom(service.confirmMembershipRequest(user))).toBe(false);
  expect(api.confirmMembershipRequest).not.toHaveBeenCalled();

  expect(await firstValueFrom(service.confirmMembershipRequest(user))).toBe(false);
  expect([shown(), harness.questions[0].key]).toEqual([
    [2],
    'dashboard.chats.chatKeySignature.missingOrInvalid',
  ]);
  expect(await firstValueFrom(service.confirmMembershipRequest(user))).toBe(true);
  expect(shown()).toEqual([]);
});

it('drops a request that another manager has answered', async () => {
  const [user] = people(2, 1);
  service.init(channel(5), MembershipRequested);
  answer([user]);
  const refusal = Object.assign(new ApiError(), { shortMessage: 'invalid_value' });
  api.confirmMembershipRequest.mockReturnValueOnce(of(refusal));
  expect(await firstValueFrom(service.confirmMembershipRequest(user))).toBe(false);
  expect(shown()).toEqual([]);
});

it('invites everybody in a group once, and reloads the pending list of another screen', async () => {
  listMembers.mockImplementation((_id, limit, offset) => of(people(1, 250).slice(offset, offset + limit)));
  const cryptoProperties = Object.assign(new CryptoProperties(), {
    shareHistory: ChatHistorySharingTypes.All,
  });
  const chat = channel(5, { encrypted: true, cryptoProperties });
  service.init(chat, MembershipPending);
  answer([]);
  const inviter = create();
  inviter.setChat(chat);

  expect(await firstValueFrom(inviter.createInvitations(people(250, 2), [group(9)], ''))).toBe(true);
  const invited = api.createChannelInvite.mock.lastCall![1] as User[];
  expect(invited.filter(({ id }) => id !== harness.user.id)).toHaveLength(250);
  expect(invited).toHaveLength(250);
  expect(requests.map(({ filter }) => filter)).toEqual([MembershipPending, MembershipPending]);
  expect(shareHistory).toHaveBeenCalledOnce();
});

it('shares the history with the invited once the server answers', async () => {
  vi.useFakeTimers();
  const cryptoProperties = Object.assign(new CryptoProperties(), {
    shareHistory: ChatHistorySharingTypes.All,
  });
  for (let at = 0; at < 3; at++) shareHistory.mockRejectedValueOnce(new Error('unavailable'));
  TestBed.inject(ChannelInvitationsService).shareHistory(channel(5, { cryptoProperties }), people(2, 1));
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  expect(shareHistory).toHaveBeenCalledTimes(4);
});

it.each([
  ['names the channel', Valid, null, 'invites'],
  ['is only too old', Invalid, Expired, 'invites'],
  ['names no channel', Invalid, SignatureInvalid, 'asks first'],
  ['is missing', NoSignatureAttached, NoSignature, 'asks first'],
])('where the signature of a channel key %s', async (_, accessKeySignature, failureReason, expected) => {
  Object.assign(harness.encryption, {
    checkAccessKeySignatureForChat: async () => ({ accessKeySignature, failureReason }),
  });
  const confirm = vi.spyOn(Dialogs.prototype, 'confirm').mockResolvedValue(false);
  const chat = channel(5, { encrypted: true, key: 'wrapped' });
  const isSent = await TestBed.inject(ChannelInvitationsService).send(chat, people(2, 1), '');
  const isAsked = confirm.mock.calls.length > 0;
  expect([isSent, isAsked]).toEqual(expected === 'invites' ? [true, false] : [false, true]);
});

it('tells when those of a group who can be invited are members already', async () => {
  const all = people(2, 3);
  listMembers.mockImplementation(() => of(all));
  service.setChat(channel(5));
  const invite = () => firstValueFrom(service.createInvitations([], [group(9)], '', all.slice(0, 1)));
  api.getAllChannelMembers.mockResolvedValueOnce(all.slice(1, 2));
  expect(await invite()).toBe(true);
  expect(api.createChannelInvite.mock.lastCall![1]).toEqual(all.slice(1));
  api.getAllChannelMembers.mockResolvedValueOnce(all.slice(1));
  expect(await invite()).toBe(false);
  expect(service.invitationError?.shortMessage).toBe(NOBODY_NEW);
  expect(api.createChannelInvite).toHaveBeenCalledOnce();
});

it('invites nobody when a page of a group fails', async () => {
  listMembers.mockImplementation((_id, limit, offset) => of(offset ? new ApiError() : people(2, limit)));
  service.setChat(channel(5));
  expect(await firstValueFrom(service.createInvitations(people(500, 1), [group(9)], ''))).toBe(false);
  expect(api.createChannelInvite).not.toHaveBeenCalled();
});

it('announces a membership request once, however many lists are open', () => {
  create();
  harness.inject(MembershipRequestNoticeService);
  harness.raise('channel_membershiprequest_created', { channel: { id: 8 } });
  harness.raise('channel_membershiprequest_declined', { channel: { id: 8 } });
  expect(harness.notices).toHaveBeenCalledOnce();
});
