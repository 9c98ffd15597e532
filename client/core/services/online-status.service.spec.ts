/*
 * Drives the online status service through its three sources: pushes, signed answers and the
 * question after a reconnect. The fakes hand the test the service's push handler and the
 * connection stream, so each test decides the order in which news arrives. The changes that the
 * service announces are collected for comparison.
 */
import { TestBed } from '@angular/core/testing';
import { NEVER, Subject, of } from 'rxjs';
import { SocketConnectionService } from '../push/socket-connection.service';
import { AnswerSignatureService } from '../request/answer-signature.service';
import { OnlineStatusService, OnlineUsersSource } from './online-status.service';

let connected$: Subject<boolean>;
/**
 * Assigned when the service registers its handler, so it can be called only after the injection
 * below.
 */
let push: (change: object) => void;
let service: OnlineStatusService;
let changes: unknown[];
/**
 * Reports just the first of the requested users as online.
 */
const source = { listOnlineUsers: vi.fn((ids: number[]) => of(ids.slice(0, 1))) };

beforeEach(() => {
  connected$ = new Subject();
  TestBed.configureTestingModule({
    providers: [
      { provide: OnlineUsersSource, useValue: source },
      {
        provide: AnswerSignatureService,
        useValue: {
          validateSignature: async (signature: string) => signature === 'good' || Promise.reject(),
        },
      },
      {
        provide: SocketConnectionService,
        useValue: { connected$, on: (_name: string, handler: typeof push) => (push = handler) },
      },
    ],
  });
  service = TestBed.inject(OnlineStatusService);
  changes = [];
  service.onlineStatusChange$.subscribe(({ userId, onlineStatus }) => changes.push([userId, onlineStatus]));
});

it('reads the flags of every signed answer that carries users', async () => {
  const user = { id: '42', online: true };
  const payloads = [
    { user },
    { users: [user, { id: 1 }] },
    { conversations: [{ members: [user] }, {}] },
    { conversation: { members: [user] } },
    { members: [user] },
  ];
  // Each payload shape yields one change. The id '42' arrives as the number 42, while the user
  // without a flag and the chat without members add nothing.
  for (const payload of payloads)
    await service.interceptUserRequests(JSON.stringify({ payload, signature: 'good' }));
  // A rejected signature and a body that is not JSON both have to end quietly, without a change.
  await service.interceptUserRequests(JSON.stringify({ payload: { user }, signature: 'forged' }));
  await service.interceptUserRequests('<html>');
  expect(changes).toEqual(payloads.map(() => [42, true]));
});

it('follows a user through pushes and after each reconnect, also while nobody looks', async () => {
  const seen: boolean[] = [];
  const [one, other] = [1, 2].map(() =>
    service.onlineStatusUpdates(7).subscribe((online) => seen.push(online)),
  );
  push({ userId: 7, online: true });
  one.unsubscribe();
  // The call itself counts a follower, even without a subscription. With user 7 that makes 1501
  // known users, of whom 1000 are asked for.
  for (let id = 100; id < 1600; id++) service.onlineStatusUpdates(id);
  connected$.next(true);
  expect(source.listOnlineUsers.mock.lastCall![0]).toHaveLength(1000);
  // Two values come from the push, one for each subscriber. The third comes from the reconnect:
  // user 7 was followed first, so it heads the question and the fake reports it online.
  expect(seen).toEqual([true, true, true]);
  other.unsubscribe();
  push({ userId: 7, online: false });
  service.onlineStatusUpdates(7).subscribe((online) => seen.push(online));
  expect(seen).toEqual([true, true, true, false]);
});

it('keeps what is told while it asks, and the answer to the newest question', async () => {
  const answers = [new Subject<number[]>(), new Subject<number[]>()];
  for (const answer of answers) source.listOnlineUsers.mockReturnValueOnce(answer);
  for (const id of [1, 2]) service.onlineStatusUpdates(id);
  connected$.next(true);
  // A second question while the first is still open; the answers arrive in reverse order below.
  service.updateStatus();
  push({ userId: 1, online: true });
  // Would set user 1 to offline, but the push is newer than the question. Only user 2 changes.
  answers[1].next([2]);
  // The older question lost to the newer one, so user 2 stays online.
  answers[0].next([]);
  const late = { payload: { user: { id: 1, online: false } }, signature: 'good' };
  // Asked at 0, before everything else, so this flag is dropped as well.
  await service.interceptUserRequests(JSON.stringify(late), 0);
  expect(changes).toEqual([
    [1, true],
    [2, true],
  ]);
  source.listOnlineUsers.mockReturnValueOnce(NEVER);
  service.updateStatus();
  const seen: boolean[] = [];
  service.onlineStatusUpdates(1).subscribe((online) => seen.push(online));
  expect(seen, 'while an answer is missing').toEqual([true]);
});
