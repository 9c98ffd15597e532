/*
 * Tests the conference service together with its host, its voices, the video demand and the grid.
 * `setUp` builds the real service on fake collaborators and returns short actions, which the tests
 * play in different orders to provoke races. Rooms are real Room objects whose network methods are
 * replaced, so their events can be emitted by hand. Time is faked throughout, so timeouts and the
 * running time pass only when a test advances them.
 */
import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { ConferenceRoom, ConferencesService } from '@api/calls/conferences.service';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { InternalCallState } from '@core/models/calls/call-state';
import { ChatTypeEnum } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { FloatingWindowService } from '@kit/window/floating-window.service';
import { SpeakerService } from '@widgets/media/speaker';
import type { TrackReference } from '@livekit/components-core';
import { provideTranslateService } from '@ngx-translate/core';
import { type LocalTrack, RemoteParticipant, Room, RoomEvent, Track } from 'livekit-client';
import { BehaviorSubject, EMPTY, firstValueFrom, type Observable, of, Subject } from 'rxjs';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ActiveCallService } from '../engine/active-call.service';
import { ScreenCapturerService } from '../screen/screen-capturer.service';
import { injectConferenceState } from './conference-state';
import { ConferenceHostComponent } from './conference-host.component';
import { ConferenceService, CREATE_ROOM } from './conference.service';
import { INVITE_TIME } from './invited-people';
import { AudioTrackComponent } from './media/audio-track.component';
import { OFF_SCREEN_TIME, reportVisibility } from './media/video-demand';
import { gridShape } from './tiles/grid-shape';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Advancing by zero passes no time, but lets pending promises and timers that are already due run.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
/**
 * The id 7 must match the one given to `inviteUsers`, because the service lists people only for
 * the room it holds.
 */
const access = { conference: new ConferenceRoom().deserialize({ id: 7 }), accessToken: 'token' };
/**
 * Passes the `instanceof ApiError` check without running the constructor.
 */
const refusal = Object.create(ApiError.prototype) as ApiError;

/** The service with rooms that have no server, and a screen that opens and is published when the test says so. */
function setUp() {
  // Collects each room the service creates, so that tests can count them and emit events on a
  // particular one.
  const rooms: Room[] = [];
  const api = {
    create: (): Observable<unknown> => of(access),
    invite: (): Observable<unknown> => of('link'),
  };
  // A canvas yields a real video track without asking for permission, and its `readyState` shows
  // whether the service stopped it.
  const stream = document.createElement('canvas').captureStream();
  // Subjects keep nothing: `open` and `publish` reach only those who are already waiting, so a
  // step played too early has no effect.
  const [opened$, published$] = [new Subject<MediaStream>(), new Subject<never>()];
  const showToastWithHtml = vi.fn(() => EMPTY);
  const support = {
    askForPermissionsAndReload: async () => undefined,
    getDevices: async () => ({ audioInputId: 'a', videoInputId: 'v' }),
  };
  // Stands for the call engine with just the two members that the service reads.
  const calls = { $callState: new Subject<InternalCallState>(), isTalking: false };
  function createRoom() {
    const room = new Room();
    // The service starts its timer and its sources on this event, so connecting has to emit it
    // although there is no server.
    room.connect = async () => void room.emit(RoomEvent.SignalConnected);
    // Stays pending until `publish` or `refuse` is played, which leaves room to leave the
    // conference in between.
    room.localParticipant.publishTrack = () => firstValueFrom(published$);
    room.localParticipant.unpublishTrack = async () => undefined;
    rooms.push(room);
    return room;
  }
  TestBed.configureTestingModule({
    providers: [
      { provide: CREATE_ROOM, useValue: createRoom },
      { provide: ConferencesService, useValue: api },
      { provide: BrowserSupportService, useValue: support },
      { provide: ActiveCallService, useValue: calls },
      { provide: SpeakerService, useValue: { attach: () => () => undefined } },
      { provide: ScreenCapturerService, useValue: { getDisplayMedia: () => firstValueFrom(opened$) } },
      { provide: GlobalDialogMessageService, useValue: { showToastWithHtml } },
    ],
  });
  const service = TestBed.inject(ConferenceService);
  return {
    ...{ service, api, rooms, showToastWithHtml, calls, track: stream.getTracks()[0] },
    join: () => service.joinRoomOfChat(1, ChatTypeEnum.Channel),
    open: () => opened$.next(stream),
    publish: () => published$.next(undefined as never),
    refuse: () => published$.error(new Error('refused')),
    leave: () => service.leaveRoom(),
    // Always the first room, even when a later one is held. One test uses this for an end that
    // arrives late.
    lose: () => rooms[0].emit(RoomEvent.Disconnected),
    // A dispatched event does not change `readyState`. If the track is ended afterwards, it was
    // the code under test that stopped it.
    endOutside: () => stream.getTracks()[0].dispatchEvent(new Event('ended')),
  };
}

describe('a conference', () => {
  // Each row lists the steps after sharing was started, and the state the track must end in. In
  // the third row the picker opens only after the user has left and joined again, so its track
  // belongs to the conference before and must not appear in the new one.
  it.each([
    [['open', 'publish'], 'live'],
    [['leave', 'open'], 'ended'],
    [['leave', 'join', 'open', 'publish'], 'ended'],
    [['open', 'leave', 'publish'], 'ended'],
    [['open', 'refuse'], 'ended'],
    [['open', 'publish', 'lose'], 'ended'],
    [['open', 'publish', 'endOutside'], 'ended'],
  ] as const)('after %j has its track %s', async (steps, expected) => {
    // The refused publication is logged as an error, which would clutter the output.
    vi.spyOn(console, 'error').mockReturnValue();
    const scene = setUp();
    await scene.join();
    // Not awaited, since it settles only after the steps below have opened and published the
    // screen.
    void scene.service.toggleScreenshare();
    for (const step of steps) {
      // Every step is followed by `settle`, so that its consequences are complete before the next
      // one begins.
      void scene[step]();
      await settle();
    }
    expect(scene.track.readyState).toBe(expected);
    // The published state must agree with the track: a stopped track that still counts as shared
    // would fail here.
    expect(await firstValueFrom(scene.service.localParticipantScreensharing$)).toBe(expected === 'live');
  });

  it('stops a track that the library publishes again after it was switched off', async () => {
    const { join, rooms } = setUp();
    await join();
    // This object belongs to none of the service's sources, which is how the service recognises a
    // track it no longer wants.
    const track = { stop: vi.fn() } as unknown as LocalTrack;
    rooms[0].emit(RoomEvent.LocalTrackPublished, { track } as never, rooms[0].localParticipant);
    expect(track.stop).toHaveBeenCalled();
  });

  it('neither hears nor sees a call, and goes on afterwards with what was on', async () => {
    const { service, join, leave, publish, calls } = setUp();
    const tracks: MediaStreamTrack[] = [];
    // Gives a fresh stream for each request and remembers its tracks, so that the test can tell
    // which are still live, including those replaced or stopped.
    vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async (wanted) => {
      const stream = wanted?.video
        ? document.createElement('canvas').captureStream()
        : new AudioContext().createMediaStreamDestination().stream;
      tracks.push(...stream.getTracks());
      return stream;
    });
    // Publishes on each attempt, because a source may start waiting only after an earlier emission
    // has passed. The kinds found are sorted, so they must be given in alphabetical order. Without
    // arguments it expects that nothing is live.
    const expectOpen = (...kinds: string[]) =>
      vi.waitFor(() => {
        publish();
        const open = tracks.filter(({ readyState }) => readyState === 'live').map(({ kind }) => kind);
        expect(open.sort()).toEqual(kinds);
      });
    await join();
    void service.toggleMicrophone();
    void service.toggleWebcam();
    await expectOpen('audio', 'video');
    // The state comes twice, because a second Connecting must not overwrite what was on with the
    // silence caused by the first.
    for (const _ of ['answered', 'the line is back']) calls.$callState.next(InternalCallState.Connecting);
    await expectOpen();
    calls.$callState.next(InternalCallState.Idle);
    await expectOpen('audio', 'video');

    leave();
    // The end of a call after leaving must not switch anything on again.
    calls.$callState.next(InternalCallState.Idle);
    // Expecting nothing would succeed at the first look, so whatever might wrongly open gets its
    // chance before.
    await settle();
    await expectOpen();
    // Joins in the middle of a call: the camera is wanted but has to wait until the call is idle.
    // The microphone was not chosen, so only video opens then.
    calls.isTalking = service.videoOnJoin = true;
    await join();
    await settle();
    await expectOpen();
    calls.$callState.next(InternalCallState.Idle);
    await expectOpen('video');
  });

  it('is joined once, not after leaving, and outlives the late end of the one before', async () => {
    const { service, api, rooms, join, leave, lose, showToastWithHtml } = setUp();
    const answer$ = new Subject<unknown>();
    // The answer is held back, so that leaving and joining again happen while the first request is
    // still open.
    api.create = () => answer$;
    const abandoned = join();
    leave();
    const joins = [abandoned, join(), join()];
    answer$.next(access);
    // One emission answers both open requests. The abandoned join gives undefined and creates no
    // room, the second succeeds, and the third gives undefined because a conference was already
    // held. Hence there is one room.
    expect([await Promise.all(joins), rooms.length]).toEqual([[undefined, true, undefined], 1]);

    leave();
    api.create = () => of(refusal);
    // A refused request gives false, lets go of the conference and shows one message.
    expect([await join(), service.isHeld(), showToastWithHtml.mock.calls.length]).toEqual([false, false, 1]);
    api.create = () => of(access);
    await join();
    // This ends the first room while the second is held, and must not touch the second.
    lose();
    // Moves the clock without running the timers, so a single tick then sees 25 × 3600 + 1 = 90001
    // seconds, shown as 25:00:01. Hours do not wrap at 24.
    vi.setSystemTime(Date.now() + 25 * 3600_000);
    await vi.advanceTimersByTimeAsync(1000);
    // The one participant is the local user, who would be gone if the late event had cleared the
    // list.
    expect([service.participants$.value.length, service.meetingRuntime.value]).toEqual([1, '25:00:01']);
  });

  it('lists people for two minutes after their last confirmed invitation', async () => {
    const { service, api, join } = setUp();
    const [ada, ben] = [{ id: 1 }, { id: 2 }] as User[];
    const listed = async () => (await firstValueFrom(service.invitedParticipants$)).map(({ user }) => user);
    // Without a joined room the invitations would be sent but nobody would be listed.
    await join();
    await service.inviteUsers(7, [ada, ben]);
    await vi.advanceTimersByTimeAsync(INVITE_TIME / 2);
    // Renews Ada's entry at half time, so hers lasts until one and a half times INVITE_TIME, while
    // Ben's still ends at the full time.
    await service.inviteUsers(7, [ada]);
    // From here on invitations fail, so Ben's second one must not prolong his entry.
    api.invite = () => of(refusal);
    await service.inviteUsers(7, [ben]);
    await vi.advanceTimersByTimeAsync(INVITE_TIME / 2);
    expect(await listed()).toEqual([ada]);
    await vi.advanceTimersByTimeAsync(INVITE_TIME / 2);
    expect(await listed()).toEqual([]);
  });
});

it('asks for a press where the browser plays no voice without one, until the voice is heard or gone', async () => {
  const { join } = setUp();
  // Imitates a browser that plays sound only in answer to a press: outside of a click event,
  // `play` rejects.
  const play = vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(async () => {
    if (window.event?.type !== 'click') throw new DOMException('', 'NotAllowedError');
  });
  await join();
  const { trouble } = TestBed.runInInjectionContext(injectConferenceState);
  const { stream } = new AudioContext().createMediaStreamDestination();
  // Brings in a participant with an unmuted microphone and renders the player for them, as the
  // conference host would.
  const speak = async () => {
    const voice = new RemoteParticipant({} as never, 'sid', 'ada');
    const track = { mediaStreamTrack: stream.getTracks()[0] };
    const publication = { source: Track.Source.Microphone, isMuted: false, track };
    voice.trackPublications.set('TR', publication as never);
    const fixture = TestBed.createComponent(AudioTrackComponent);
    fixture.componentRef.setInput('participant', voice);
    fixture.detectChanges();
    await settle();
    // A second round, so that changes made once the first promises have settled are applied as
    // well.
    fixture.detectChanges();
    await settle();
    return fixture;
  };
  const ada = await speak();
  expect(trouble()).toBe('dashboard.conference.silenced');
  document.body.click();
  await settle();
  // Two calls: the refused one on arrival and the one during the click.
  expect([trouble(), play.mock.calls.length]).toEqual([null, 2]);
  ada.destroy();

  const ben = await speak();
  expect(trouble()).toBe('dashboard.conference.silenced');
  // No press this time: removing the player alone has to take its voice out of the count.
  ben.destroy();
  expect(trouble()).toBe(null);
});

it('leaves nothing on the screen when the desktop program hangs up', () => {
  const conference = {
    participants$: new BehaviorSubject([]),
    minimizedConferenceIsOpen: signal(true),
    isHeld: () => true,
    leaveRoom: vi.fn(),
  };
  // Filled when the component registers its listener, so the test can hang up as the desktop
  // program would.
  let hangUp!: () => void;
  const shellBridge = { onHangUp: (listener: () => void) => ((hangUp = listener), () => undefined) };
  // The address lies under /conference, which is the condition for being led away to the chats.
  const router = { url: '/conference/channel/2', navigateByUrl: vi.fn() };
  const windows = { displayWindow: vi.fn(), closeWindow: vi.fn() };
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: ConferenceService, useValue: conference },
      { provide: Router, useValue: router },
      { provide: FloatingWindowService, useValue: windows },
      { provide: ShellBridgeService, useValue: { shellBridge } },
    ],
  });
  TestBed.createComponent(ConferenceHostComponent).detectChanges();
  expect(windows.displayWindow).toHaveBeenCalledOnce();
  hangUp();
  // Runs the effect again, whose cleanup closes the window.
  TestBed.tick();
  expect(conference.leaveRoom).toHaveBeenCalled();
  // `leaveRoom` is a mere mock here, so the window closes only because the host resets the
  // minimised flag itself.
  expect(windows.closeWindow).toHaveBeenCalledOnce();
  expect(router.navigateByUrl).toHaveBeenCalledWith('/chats', { replaceUrl: true });
});

it('receives a video until its last view has been off screen for three seconds', () => {
  // Records the last wish in `isDesired`, which takes the place of a subscription on a server.
  const publication = {
    trackSid: 'TR',
    isDesired: true,
    setSubscribed: (isDesired: boolean) => void (publication.isDesired = isDesired),
  };
  const participant = { trackPublications: new Map([['TR', publication]]) };
  // Views are told apart by identity alone, so empty objects will do.
  const [large, small] = [{}, {}];
  // Each row gives a view, whether it is visible, the time that then passes, and whether the video
  // is still received. The small view going away changes nothing while the large one is visible.
  // One millisecond before the limit the large view returns, which cancels the countdown. Only its
  // next full absence ends the reception, and any view that appears starts it again at once.
  const steps = [
    [large, true, 0, true],
    [small, false, OFF_SCREEN_TIME, true],
    [large, false, OFF_SCREEN_TIME - 1, true],
    [large, true, OFF_SCREEN_TIME, true],
    [large, false, OFF_SCREEN_TIME, false],
    [small, true, 0, true],
  ] as const;
  for (const [view, isVisible, time, isReceived] of steps) {
    reportVisibility({ participant, publication } as unknown as TrackReference, view, isVisible);
    vi.advanceTimersByTime(time);
    expect(publication.isDesired).toBe(isReceived);
  }
});

it('gives every participant a place in the grid, with short rows centred', () => {
  // A count of areas equal to the number of participants means that nobody is left without a tile.
  for (let count = 1; count <= 20; count++) expect(gridShape(count).areas).toHaveLength(count);
  // The third tile starts at column 2 of the second row and spans two columns. Below two tiles on
  // columns 1–2 and 3–4, that is the middle.
  expect(gridShape(3).areas.at(-1)).toBe('2 / 2 / auto / span 2');
  // Checks the sizes around the steps: 20 fill 5×4 exactly, 21 need a fifth row, 36 still fit 6×6,
  // and 37 need a seventh column.
  const sizes = [20, 21, 25, 31, 36, 37].map(gridShape).map(({ columns, rows }) => `${columns}×${rows}`);
  expect(sizes).toEqual(['5×4', '5×5', '6×5', '6×6', '6×6', '7×6']);
});
