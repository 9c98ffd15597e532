/*
 * Drives the real call services through Angular's TestBed while the server, the sockets, the
 * devices and the peer connection are fakes. The fakes read their answers from one mutable world
 * object at the moment they are asked, so a test can change an answer before or during a call.
 * Signals and pushes go in through helpers such as receive, ring and change. What the services do
 * comes back in arrays of sent signals, errors, notices, missed callers and reports. Time stands
 * still unless a test moves the fake clock, which is installed together with the fake peer
 * connection before each world is built.
 */
import { TestBed } from '@angular/core/testing';
import { CallsService } from '@api/calls/calls.service';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { LoggerService } from '@core/logging/logger.service';
import { RTCSignal } from '@core/models/calls/rtc-signal';
import { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { Browser, BrowserSupportService } from '@core/services/browser-support.service';
import { DeveloperToolsService } from '@core/services/developer-tools.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptionService } from '@crypto/encryption.service';
import { ChatService } from '@messaging/chats/chat.service';
import { SocketService } from '@messaging/events/socket.service';
import { MessageNoticeService } from '@messaging/notifications/message-notice.service';
import { PushService } from '@messaging/notifications/push.service';
import { TranslateService } from '@ngx-translate/core';
import { defer, of, Subject } from 'rxjs';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ActiveCallService } from './active-call.service';
import type { Call } from './call';
import { CallReaction, CallType } from './call-enums';
import { CallHandlingService } from './call-handling.service';
import { CallServerStatusService } from './call-server-status.service';

/**
 * ME is the id of the signed-in user in the faked session. Expectations such as "decline 2" and
 * "decline 1" therefore mean one signal to the partner and one to the user's own devices.
 */
const [ME, PARTNER, STRANGER] = [1, 2, 3];
const turn = { stun_turn_url: 'turn:relay', port: 3478, username: 'u', password: 'p' };
/**
 * Besides firing due timers, the async variant lets pending promises settle. With zero
 * milliseconds it flushes work that is already under way without moving the clock.
 */
const pass = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);
/**
 * Resolves on the fake clock, as setTimeout is looked up when it is called. Awaiting this directly
 * in a test would hang, because nobody would be left to advance the time.
 */
const after = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

/**
 * Has no remoteDescription, so Call.processIncomingCandidatesIfPossible returns before it would
 * need addIceCandidate. It has no getSenders either: a test that switches devices through
 * Call.updateStream needs that added first.
 */
class FakePeer {
  localDescription?: RTCSessionDescriptionInit;
  onicecandidate?: (event: unknown) => void;
  connectionState = 'new';
  onconnectionstatechange?: () => void;
  /**
   * The empty handler lets a test fire a change of state even if nothing has been registered. The
   * engine is free to replace it.
   */
  transport = { state: 'connected', onstatechange: () => undefined as void };
  /**
   * The peer is its own receiver, so that a test can reach the receiver's transport simply as
   * peer.transport.
   */
  getReceivers = () => [this];
  addTransceiver = vi.fn();
  addTrack = vi.fn();
  close = vi.fn();
  setRemoteDescription = async () => undefined;
  /**
   * Two fmtp lines show that the engine adds "; cbr=1" to the first alone. The test of unanswered
   * calls compares the whole text, line ends included.
   */
  createOffer = async () => ({ type: 'offer', sdp: 'v=0\r\na=fmtp:1 x\r\na=fmtp:2 y\r\n' });
  createAnswer = async () => ({ type: 'answer', sdp: 'v=0' });
  setLocalDescription = async (description: RTCSessionDescriptionInit) =>
    (this.localDescription = description);

  /**
   * The state is set before the handler runs, since a handler reads it from the connection and not
   * from the event. Throws if the engine has not registered a handler yet.
   */
  become(state: string): void {
    this.connectionState = state;
    this.onconnectionstatechange!();
  }
}

/** The services of calls between a fake server, fake devices and a fake peer connection. */
function setUp() {
  const world = {
    /** Milliseconds that the permission check, the devices and the TURN request take. */
    delays: { probe: 0, media: 0, turn: 0 },
    found: {
      isWebRTCSupported: true,
      hasSpeakers: true,
      hasMicrophone: true,
      hasMicrophonePermissions: true,
      hasWebcam: true,
      hasWebcamPermissions: true,
      isRefusalExplained: false,
    },
    isPhone: false,
    chat: new Chat(),
    caller: PARTNER,
    record: { status: 'created', turn_server: turn as unknown, created_at: 1 },
    turn: turn as unknown,
    refusal: null as ApiError | null,
    sent: [] as RTCSignal[],
    errors: [] as string[],
    /** The calls that a desktop notice tells of. */
    notices: [] as Call[],
    /** Whose calls the user is told to have missed. */
    missed: [] as number[],
    reports: [] as string[],
    tracks: [] as { kind: string; enabled: boolean; isLive: boolean }[],
  };
  // A plain Subject replays nothing: a signal sent before the services have subscribed would be
  // lost. That is why they are injected within setUp, before a test can send one.
  const signals = new Subject<RTCSignal>();
  const deviceChanges = new Subject<void>();
  const handlers = new Map<string, (event?: unknown) => void>();
  // Registering a push handler is the set method of the map, so the last handler for an event name
  // replaces an earlier one. Tests then call the handlers by name.
  const push = { on: handlers.set.bind(handlers), connected: true, connected$: new Subject<boolean>() };
  // The fields of world.record come last and win. The type is "video" even for a voice call, which
  // lets tests see that Call.deserialize keeps the type of an outgoing call. The creation time of
  // 1 lies far in the past, so a time-out counted from the server's clock would strike at once.
  const recordOf = (id: number, caller: number, callee: number) => ({
    ...{
      id,
      caller: { id: caller },
      callee: { id: callee },
      type: 'video',
      target: 'conversation',
      target_id: 5,
    },
    ...world.record,
  });
  // The text is pushed when the method is called, not when the result is subscribed to. A report
  // therefore counts even if its caller ignores the answer.
  const report = (text: string) => of(world.reports.push(text));
  const fakes = new Map<unknown, unknown>([
    [
      CallsService,
      {
        // Gives each placed call the id 7, on which the tests of crossing calls rely. The
        // verification is echoed because Call.deserialize returns null for a record with another
        // one. A refusal arrives as an ordinary value, not as an error of the stream.
        create: ({ verification }: Call) =>
          of(world.refusal ?? { ...recordOf(7, ME, PARTNER), verification }),
        get: (id: number) => of(recordOf(id, world.caller, ME)),
        // The delay starts with the subscription, and world.turn is read after it has passed. An
        // ApiError placed there is delivered as a value too.
        getTurnServer: () => defer(() => after(world.delays.turn).then(() => world.turn)),
        react: (id: number, reaction: string) => report(`${reaction} ${id}`),
        ping: (id: number) => report(`ping ${id}`),
      },
    ],
    [
      BrowserSupportService,
      {
        isVoipAvailable: true,
        browser: Browser.Chrome,
        // A getter, because tests set isPhone after setUp has built this object. A plain property
        // would keep the first value.
        get isMobileBrowser() {
          return world.isPhone;
        },
        onDeviceChange$: deviceChanges,
        getWebRTCSupport: async () => world.found,
        askForPermissionsAndReload: () => after(world.delays.probe).then(() => world.found),
        // The group id differs on each call while the device id stays the same, so comparing whole
        // entries would report a change where the device is still the same one.
        getDevices: async () => ({
          audioInputId: 'a',
          audioInputs: [{ deviceId: 'a', groupId: crypto.randomUUID() }],
        }),
      },
    ],
    [
      TolvarinService,
      {
        userInfo: { id: ME },
        deviceId: 'here',
        stillRingingInTimeout: 10_000,
        ringingLongerThanTimeout: 30_000,
      },
    ],
    [SocketService, { callSignaling$: signals, emitCallSignal: (one: RTCSignal) => world.sent.push(one) }],
    [SocketConnectionService, push],
    [ChatService, { findChat: () => world.chat, forceFindChat: async () => world.chat }],
    [GlobalDialogMessageService, { showError: (key: string) => world.errors.push(key) }],
    [DeveloperToolsService, { isFlagEnabled: () => false }],
    [LoggerService, { ephemeral: vi.fn() }],
    [
      PushService,
      {
        emit: (_title: string, _body: string, _icon: string, call: Call) => world.notices.push(call),
        // Replaces the array instead of emptying it, so a test has to read world.notices afresh
        // after each step.
        withdraw: (isOver: (call: Call) => boolean) =>
          (world.notices = world.notices.filter((call) => !isOver(call))),
      },
    ],
    [MessageNoticeService, { announce: ({ sender }: Message) => world.missed.push(sender.id) }],
    [TranslateService, { instant: String }],
    [EncryptionService, {}],
  ]);
  TestBed.configureTestingModule({
    providers: [...fakes].map(([provide, useValue]) => ({ provide, useValue })),
  });
  // The implementation is set anew for each world, so that tracks land in the current one. They
  // are recorded after the delay: an empty world.tracks means that no device has opened, though a
  // request may still be pending.
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async (wanted) => {
    await after(world.delays.media);
    const tracks = (wanted?.video ? ['audio', 'video'] : ['audio']).map((kind) => {
      // Stopping flips isLive, which makes a released microphone or camera visible to the
      // expectations.
      const track = { kind, enabled: true, isLive: true, stop: () => (track.isLive = false) };
      return track;
    });
    world.tracks.push(...tracks);
    return { getTracks: () => tracks, getVideoTracks: () => [] } as unknown as MediaStream;
  });
  const engine = TestBed.inject(ActiveCallService);
  const handling = TestBed.inject(CallHandlingService);
  // Injected just so that it exists: Angular creates a service on its first injection, and nothing
  // here needs the instance.
  TestBed.inject(CallServerStatusService);

  // The sender is world.caller, for outgoing calls as well, unless the extra fields name another.
  // They are spread last, so passing call_id as undefined takes the id away.
  const receive = (signalType: string, more = {}) => {
    signals.next(
      RTCSignal.deserialize({ call_id: 7, fromUserId: world.caller, deviceId: 'there', signalType, ...more }),
    );
    return pass();
  };
  // Returns the very object that the fakes close over. A copy would cut the tests off from them.
  return Object.assign(world, {
    engine,
    handlers,
    push,
    deviceChanges,
    receive,
    peer: () => engine.activeCall!.peerConnection as unknown as FakePeer,
    sentOf: (type: string) => world.sent.filter(({ signalType }) => signalType === type),
    // The promise is not awaited, as it may depend on timers that run only when the clock moves.
    // The five milliseconds let the steps without a configured delay finish.
    place(type = CallType.Audio) {
      void handling.startCallForUserOnConversation(Object.assign(new User(), { id: PARTNER }), 5, type);
      return pass(5);
    },
    // Follows the order of a normal call: first the pushed announcement, then the caller's offer.
    // Tests that need one without the other send it themselves.
    async ring(id = 7) {
      handlers.get('call_created')!({ call: recordOf(id, world.caller, ME) });
      await pass();
      await receive('offer', { call_id: id, sdp: 'v=0' });
    },
    change(id: number, status: string) {
      handlers.get('call_changed')!({ call: { ...recordOf(id, world.caller, ME), status } });
      return pass();
    },
    react(reaction: CallReaction) {
      void engine.reactToCall(reaction);
      return pass(5);
    },
  });
}

let world: ReturnType<typeof setUp>;
// Fake timers come first so that whatever the services schedule while they are being created
// already runs on the fake clock.
beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('RTCPeerConnection', FakePeer);
  world = setUp();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

describe('an outgoing call', () => {
  // The limits are the 10 and 30 seconds of the faked session. Call.callTimedOut compares with
  // "greater than", so a call that rang once may still stand at 10 seconds. The loop demands the
  // call up to one second before the limit, and the extra second afterwards gives it time to end.
  it.each([
    ['never rings, whatever the clock of the server says', 0, 30],
    ['rings once', 1, 10],
    ['rings on and on', 99, 30],
  ])('is given up when the callee %s', async (_, rings, seconds) => {
    await world.place();
    for (let second = 0; second < seconds; second++) {
      if (second < rings) await world.receive('ringing');
      expect(world.engine.activeCall).not.toBeNull();
      await pass(1000);
    }
    await pass(1000);
    expect(world.errors).toEqual(['CallErrorNotReachable']);
    expect(world.sentOf('offer')[0].sdp).toBe('v=0\r\na=fmtp:1 x; cbr=1\r\na=fmtp:2 y\r\n');
    expect(world.sentOf('quit')).toHaveLength(1);
    // The server's record said "video".
    expect(world.tracks).toMatchObject([{ kind: 'audio', isLive: false }]);
  });

  it.each([
    ['hasSpeakers', 'CallErrorNoConnectedSpeaker'],
    ['hasMicrophonePermissions', 'CallErrorNoAccessToMicrophone'],
    ['hasWebcam', 'CallErrorNoConnectedWebcam'],
  ] as const)('does not start without %s', async (lacking, error) => {
    world.found[lacking] = false;
    await world.place(CallType.Video);
    expect([world.errors, world.engine.callState]).toEqual([[error], 'idle']);
  });

  it('starts on a phone that lists no speakers', async () => {
    world.isPhone = true;
    world.found.hasSpeakers = false;
    await world.place();
    expect([world.errors, world.engine.callState]).toEqual([[], 'initialising']);
  });

  // In the last row the hang-up is reported with the id "undefined": the server refused to create
  // the call, so it never received an id.
  it.each([
    ['no_permission', 'callee does not want voip calls', 'CallErrorCalleeSuppressesCalls', []],
    ['no_permission', 'other', 'CallErrorNoPermission', []],
    [undefined, undefined, 'CallErrorCouldNotCreateOnServer', ['hangup undefined']],
  ])('ends when the server answers %s, %s', async (short_message, message, error, reports) => {
    world.refusal = new ApiError().deserialize({ short_message, message });
    await world.place();
    await pass(1000);
    expect([world.errors, world.reports, world.engine.callState]).toEqual([[error], reports, 'idle']);
  });

  // The first call is declined 2.9 seconds into its notice and a second is placed at once. The
  // next 3 seconds run past the moment when the first notice would have expired, so a timer left
  // over from it would end the second call.
  it('shows a busy callee for three seconds, which do not cut the next call short', async () => {
    await world.place();
    await world.receive('occupied');
    await pass(2900);
    expect([world.engine.callState, world.reports]).toEqual(['occupied', ['decline 7']]);
    await world.react(CallReaction.Decline);
    await world.place();
    await pass(3000);
    expect(world.engine.callState).toBe('initialising');
    await world.receive('occupied');
    await pass(3000);
    // Their other devices ring until they hear of the end.
    expect([world.engine.callState, world.sentOf('quit').length]).toEqual(['idle', 2]);
  });

  // Ids are lower-case UUIDs, and Call lowers the acknowledged ones before it deletes them. The
  // null in the list must not keep the valid id beside it from being taken. The second sending
  // then holds the other candidate alone.
  it('repeats each candidate until it is acknowledged, in whatever case', async () => {
    await world.place();
    const peer = world.peer();
    for (const candidate of ['a', 'b'])
      peer.onicecandidate!({ candidate: { toJSON: () => ({ candidate }) } });
    await pass(1000);
    const [first, second] = world.sentOf('candidate')[0].candidates!.keys();
    await world.receive('candidate_received', { receivedCandidates: [first.toUpperCase(), null] });
    await pass(1000);
    expect([...world.sentOf('candidate')[1].candidates!.keys()]).toEqual([second]);
  });
});

describe('an incoming call', () => {
  // The last column lists the signals expected besides "ringing", each with its receiver. A
  // decline goes to the partner (2) and to the user's other devices (1), while an end that came
  // from elsewhere is answered with silence.
  it.each<[string, () => unknown, string[]]>([
    ['the caller gives up', () => world.receive('quit'), []],
    ['the caller has vanished', () => pass(41_000), []],
    ['another device answers', () => world.receive('accept', { fromUserId: ME }), []],
    ['another window answers', () => world.receive('accept', { fromUserId: ME, deviceId: 'here' }), []],
    ['another device declines', () => world.receive('decline', { fromUserId: ME }), []],
    ['the push connection breaks', () => world.handlers.get('disconnect')!(), []],
    ['the user declines', () => world.react(CallReaction.Decline), ['decline 2', 'decline 1']],
  ])('stops ringing when %s', async (_, happen, signals) => {
    await world.ring();
    expect([world.engine.callState, world.notices.length]).toEqual(['ringing', 1]);
    await happen();
    const sent = world.sent.filter(({ signalType }) => signalType !== 'ringing');
    expect(sent.map(({ signalType, toUserId }) => `${signalType} ${toUserId}`)).toEqual(signals);
    // The server takes such a report for the callee's own no, and nobody learns of a missed call.
    expect(world.reports.includes('hangup 7')).toBe(signals.length > 0);
    expect([world.engine.activeCall, world.errors, world.tracks, world.notices]).toEqual([null, [], [], []]);
  });

  // The clock does not move between the two counts, so the additional signal can come from the
  // offer alone and not from a repeating timer.
  it('tells each offer that it rings, as timers of hidden pages are slow', async () => {
    await world.ring();
    const before = world.sentOf('ringing').length;
    await world.receive('offer', { sdp: 'v=0' });
    expect(world.sentOf('ringing')).toHaveLength(before + 1);
  });

  // In the last two rows the signal comes before the call is announced, so the engine has to
  // remember the end of a call that it does not know yet. Not even "ringing" may be sent.
  it.each<[string, () => unknown]>([
    ['in a muted conversation', () => (world.chat.muted = new Date(Date.now() + 60_000))],
    ['that is over on the server', () => (world.record.status = 'canceled')],
    ['whose caller has already quit', () => world.receive('quit')],
    ['that another device has already taken', () => world.receive('accept', { fromUserId: ME })],
  ])('does not ring %s', async (_, arrange) => {
    await arrange();
    await world.ring();
    expect([world.engine.activeCall, world.sent]).toEqual([null, []]);
  });

  it('rings under a status that silences notices', async () => {
    Object.assign(TestBed.inject(TolvarinService).userInfo!, { userStatus: { notifications: false } });
    await world.ring();
    expect(world.engine.callState).toBe('ringing');
  });

  // The plain accept comes from the caller and not from the user's own account, so it does not
  // mean that another device took the call. Changing world.caller afterwards alters both the
  // records and the default sender of signals.
  it('is not ended by strangers or signals without its id, and makes a second caller hear "occupied"', async () => {
    await world.ring();
    await world.receive('quit', { fromUserId: STRANGER });
    await world.receive('quit', { call_id: undefined });
    await world.receive('accept');
    world.caller = STRANGER;
    await world.ring(8);
    expect(world.engine.activeCall?.id).toBe(7);
    expect(world.sentOf('occupied')[0]).toMatchObject({ callId: 8, toUserId: STRANGER });
    const noticed = () => world.notices.map(({ id }) => id);
    expect(noticed()).toEqual([7, 8]);
    world.handlers.get('call_changed')!({ call: { ...world.notices[1], status: 'declined' } });
    expect(noticed()).toEqual([7]);
  });

  it.each<[string, string, () => unknown, number[]]>([
    ['the caller gives up', 'canceled', () => undefined, [PARTNER]],
    ['the user declines', 'declined', () => world.react(CallReaction.Decline), []],
    ['another device takes it', 'accepted', () => world.receive('accept', { fromUserId: ME }), []],
  ])('counts as missed or not when %s', async (_, status, happen, missed) => {
    await world.ring();
    await happen();
    await world.change(7, status);
    expect(world.missed).toEqual(missed);
  });

  // Call 8 comes from the person who is already ringing and is not counted. Call 9 counts although
  // its status is "declined", as the user was busy with another person and did not decline it.
  it('is missed during another one, unless that is with the same person', async () => {
    await world.ring();
    await world.change(8, 'canceled');
    expect(world.missed).toEqual([]);
    world.caller = STRANGER;
    await world.ring(9);
    await world.change(9, 'declined');
    expect(world.missed).toEqual([STRANGER]);
  });

  // An offer without an announcement is enough, since the record can be fetched by its id. A
  // broken push connection leaves the call free to ring again, whereas a decline from the user's
  // own account closes it for later offers.
  it('rings again after a broken push connection, and once its announcement was missed', async () => {
    await world.receive('offer', { sdp: 'v=0' });
    expect(world.engine.callState).toBe('ringing');
    world.handlers.get('disconnect')!();
    expect(world.engine.callState).toBe('idle');
    await world.ring();
    expect([world.engine.callState, world.notices.length]).toEqual(['ringing', 1]);
    await world.receive('decline', { fromUserId: ME });
    await world.receive('offer', { sdp: 'v=0' });
    expect(world.engine.callState).toBe('idle');
  });

  it('gives way to the next one of a caller whose page was lost', async () => {
    await world.ring();
    await world.receive('offer', { call_id: 8, sdp: 'v=0' });
    await world.ring(8);
    expect([world.engine.callState, world.engine.activeCall?.id]).toEqual(['ringing', 8]);
    expect(world.notices.map(({ id }) => id)).toEqual([8]);
    expect(world.sentOf('occupied')).toEqual([]);
  });

  // The permission check takes 2 seconds, so the click on call 7 is still pending when that call
  // ends and call 8 rings. When the check returns, it must not accept call 8 or open any device.
  it('is not answered by a click that was meant for the call before', async () => {
    world.delays.probe = 2000;
    await world.ring();
    await world.react(CallReaction.Accept);
    await world.receive('quit');
    await world.ring(8);
    await pass(3000);
    expect([world.engine.callState, world.tracks]).toEqual(['ringing', []]);
  });

  it.each([
    ['comes late', turn, 'connecting', []],
    ['never comes', new ApiError(), 'idle', ['CallErrorUnknown']],
  ])('waits for a TURN server that %s', async (_, answer, state, errors) => {
    // Object.assign returns the world, so the same statement also removes the TURN server from the
    // record. The engine then depends on the separate request, which takes 2 of the 2.5 seconds
    // that pass.
    Object.assign(world, { turn: answer }).record.turn_server = undefined;
    world.delays.turn = 2000;
    await world.ring();
    await world.react(CallReaction.Accept);
    await pass(2500);
    expect([world.engine.callState, world.errors]).toEqual([state, errors]);
  });

  // Accepting twice at once must yield a single "accept 7". The answers are counted after the
  // further minute, so a repetition after the confirmation would raise the number above three.
  it('repeats its answer until it is confirmed, pings, and gives up when no connection follows', async () => {
    await world.ring();
    await Promise.all([world.react(CallReaction.Accept), world.engine.reactToCall(CallReaction.Accept)]);
    await pass(2000);
    await world.receive('answer_received');
    await pass(60_000);
    expect(world.sentOf('answer')).toHaveLength(3);
    expect(world.reports).toEqual(['accept 7', 'ping 7', 'ping 7', 'hangup 7']);
    expect(world.errors).toEqual(['CallErrorUnknown']);
  });
});

it.each<[string, () => unknown]>([
  ['placed', () => world.place(CallType.Video)],
  ['answered', () => world.ring().then(() => world.react(CallReaction.Accept))],
])('a refusal that the user has read about is not told again when a call is %s', async (_, begin) => {
  Object.assign(world.found, { hasWebcamPermissions: false, isRefusalExplained: true });
  await begin();
  expect([world.errors, world.engine.callState]).toEqual([[], 'idle']);
});

describe('two people who call each other', () => {
  // The lower id wins on both sides, so the two clients agree without negotiating: 6 beats the
  // user's own 7, and 7 beats 8. Two video calls join at once, but a voice caller is asked first
  // because the partner's record says "video".
  it.each<[string, number, CallType, string, string[]]>([
    ['answer the earlier call', 6, CallType.Video, 'connecting', ['hangup 7', 'accept 6']],
    ['are asked before a voice call becomes one with the camera', 6, CallType.Audio, 'ringing', ['hangup 7']],
    ['let the later call go', 8, CallType.Video, 'initialising', []],
  ])('%s', async (_, theirs, type, state, reports) => {
    // Muting keeps an ordinary call from ringing, but must not do so while the user is calling
    // that same person.
    world.chat.muted = new Date(Date.now() + 60_000);
    await world.place(type);
    world.engine.$audioIsMuted.next(true);
    await world.ring(theirs);
    expect([world.engine.callState, world.reports]).toEqual([state, reports]);
    expect(world.engine.activeCall?.id).toBe(Math.min(theirs, 7));
    expect([world.engine.$audioIsMuted.value, world.sentOf('occupied')]).toEqual([true, []]);
  });

  // Call 8 is held back while the user's own call 7 goes on. The offer sent after each event shows
  // what became of it: it rings, stays forgotten, or is told "occupied" once call 7 is connected.
  it.each<[string, () => unknown, string]>([
    ['rings when the partner says to be busy', () => world.receive('occupied'), 'ringing'],
    ['rings when the user hangs up', () => world.react(CallReaction.Decline), 'ringing'],
    [
      'is forgotten when the partner gives it up',
      () => world.receive('quit', { call_id: 8 }),
      'initialising',
    ],
    ['hears "occupied" once the other is answered', () => world.peer().become('connected'), 'connected'],
  ])('the later call %s', async (_, happen, state) => {
    await world.place(CallType.Video);
    await world.ring(8);
    await happen();
    await world.receive('offer', { call_id: 8, sdp: 'v=0' });
    expect(world.engine.callState).toBe(state);
    expect(world.sentOf('occupied').length > 0).toBe(state === 'connected');
  });

  it('find each other although the announcement of the earlier call got lost', async () => {
    await world.place(CallType.Video);
    await world.receive('offer', { call_id: 6, sdp: 'v=0' });
    expect([world.engine.callState, world.engine.activeCall?.id]).toEqual(['connecting', 6]);
  });

  it('see no error when the call of one rings while the other still presses the button', async () => {
    world.delays.probe = 1000;
    await world.place();
    await world.ring();
    await pass(1000);
    expect([world.engine.callState, world.errors]).toEqual(['ringing', []]);
  });
});

// After "failed" the transport handler runs once more with its state still "connected". The single
// expected error also shows that such a late event adds nothing to a call that has ended.
it.each<[string, (peer: FakePeer) => void, string[]]>([
  ['the partner has closed it', ({ transport }) => (transport.state = 'closed'), []],
  ['the line is lost', (peer) => peer.become('failed'), ['CallErrorConnectionLost']],
])('a connected call ends without a signal when %s', async (_, happen, errors) => {
  await world.place();
  const peer = world.peer();
  peer.become('connected');
  happen(peer);
  peer.transport.onstatechange();
  expect([world.engine.callState, world.errors]).toEqual(['idle', errors]);
});

it('tells the partner of the end as soon as the server is back', async () => {
  await world.place();
  world.push.connected = false;
  await world.react(CallReaction.Decline);
  expect([world.engine.callState, world.sentOf('quit')]).toEqual(['idle', []]);
  // The repeated true checks that the held-back signal is sent once and not again with every later
  // report of a connection.
  for (const connected of [false, true, true]) world.push.connected$.next(connected);
  expect(world.sentOf('quit')).toHaveLength(1);
});

describe('microphone and camera', () => {
  // Runs after the outer beforeEach, so the world exists. Accepting moves the clock by 5 of the
  // 2000 milliseconds that the devices need: each test starts while they are still opening.
  beforeEach(async () => {
    world.delays.media = 2000;
    await world.ring();
    await world.react(CallReaction.Accept);
  });

  // The choice is made before any track exists, so Call has to apply it when the stream arrives.
  // Ending the call resets both switches.
  it('stay off if they were switched off before they opened, but not for the next call', async () => {
    world.engine.$audioIsMuted.next(true);
    world.engine.$videoIsStopped.next(true);
    await pass(2000);
    expect(world.tracks.map(({ enabled }) => enabled)).toEqual([false, false]);
    await world.react(CallReaction.Decline);
    expect([world.engine.$audioIsMuted.value, world.engine.$videoIsStopped.value]).toEqual([false, false]);
  });

  // By the time the stream opens, the call has given up its connection, and
  // Call.putStreamOnConnection closes a stream in that case. Exactly two stopped tracks also prove
  // that the change of devices opened no further ones.
  it('are stopped when they open after the end, and not opened by a later change of devices', async () => {
    await world.react(CallReaction.Decline);
    await pass(2000);
    world.deviceChanges.next();
    await pass(3000);
    expect(world.tracks.map(({ isLive }) => isLive)).toEqual([false, false]);
    expect([world.sentOf('answer'), world.errors]).toEqual([[], []]);
  });
});
