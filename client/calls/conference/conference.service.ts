import { computed, inject, Injectable, InjectionToken, signal } from '@angular/core';
import { type ConferenceRoom, ConferencesService } from '@api/calls/conferences.service';
import { getRandomString } from '@base/crypto/random';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { InternalCallState } from '@core/models/calls/call-state';
import type { ChatTypeEnum } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { BrowserSupportService } from '@core/services/browser-support.service';
import type { PreferredDevices } from '@core/session/ui-settings';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { trackReferencesObservable } from '@livekit/components-core';
import {
  ConnectionState,
  createLocalAudioTrack,
  createLocalVideoTrack,
  type LocalTrack,
  LocalVideoTrack,
  type Participant,
  Room,
  RoomEvent,
  Track,
  VideoPresets,
} from 'livekit-client';
import { BehaviorSubject, firstValueFrom, interval, Subscription } from 'rxjs';
import { elapsedTime } from '../elapsed-time';
import { ActiveCallService } from '../engine/active-call.service';
import { ScreenCapturerService } from '../screen/screen-capturer.service';
import { ConferenceUsage } from './conference-usage';
import { InvitedPeople } from './invited-people';
import { LocalSource } from './media/local-source';

const { Camera, Microphone, ScreenShare } = Track.Source;
const NO_TIME = '0:00';

export const CREATE_ROOM = new InjectionToken<() => Room>('CREATE_ROOM', {
  // By default a room disconnects at "beforeunload", even when the page then stays. It would also try a newer way of
  // connecting first, which older servers answer with an error before each conference.
  factory: () => () => new Room({ disconnectOnPageLeave: false, singlePeerConnection: false }),
});

/** Holds the one conference of the page, which goes on while its screens come and go. */
@Injectable({ providedIn: 'root' })
export class ConferenceService {
  private readonly api = inject(ConferencesService);
  private readonly support = inject(BrowserSupportService);
  private readonly capturer = inject(ScreenCapturerService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly usage = inject(ConferenceUsage);
  private readonly calls = inject(ActiveCallService);
  private readonly createRoom = inject(CREATE_ROOM);

  @persistedField(StorageKey.ConferenceVideoOnJoin) accessor videoOnJoin = false;
  @persistedField(StorageKey.ConferenceMicOnJoin) accessor micOnJoin = false;
  @persistedField(StorageKey.LivekitId) accessor lkId = getRandomString(10);

  /** From the request for a room until leaving. Closing it ends everything that belongs to that conference. */
  private readonly stay = signal<Subscription | null>(null);
  readonly isHeld = computed(() => !!this.stay());
  readonly isConnected = signal(false);
  /** Until the room is reached again or given up, the others may be neither heard nor seen. */
  readonly isInterrupted = signal(false);
  /** The number of voices that the browser plays only once the user has pressed something. */
  readonly silencedVoices = signal(0);
  readonly conferenceRoom = signal<ConferenceRoom | null>(null);
  readonly minimizedConferenceIsOpen = signal(false);
  readonly participants$ = new BehaviorSubject<Participant[]>([]);
  readonly meetingRuntime = new BehaviorSubject(NO_TIME);
  private lkRoom: Room | null = null;

  private readonly invitedPeople = new InvitedPeople();
  readonly invitedParticipants$ = this.invitedPeople.entries$.asObservable();

  private readonly camera = new LocalSource(Camera);
  private readonly microphone = new LocalSource(Microphone);
  private readonly screen = new LocalSource(ScreenShare);
  private readonly sources = [this.camera, this.microphone, this.screen];
  readonly localParticipantVideo$ = this.camera.isPublished$.asObservable();
  readonly localParticipantAudio$ = this.microphone.isPublished$.asObservable();
  readonly localParticipantScreensharing$ = this.screen.isPublished$.asObservable();

  constructor() {
    // What the user says and shows in a call is not meant for the conference.
    this.calls.$callState.subscribe((state) => {
      if (state === InternalCallState.Connecting) for (const source of this.sources) source.hold();
      if (state === InternalCallState.Idle) this.resume();
    });
  }

  /** Whether the room was reached. Undefined if a conference is held already, or the user left meanwhile. */
  async joinRoomOfChat(chatId: number, chatType: ChatTypeEnum): Promise<boolean | undefined> {
    if (this.isHeld()) return undefined;
    const stay = new Subscription();
    this.stay.set(stay);
    this.usage.hasBegun.set(true);
    const access = await firstValueFrom(this.api.create(chatId, chatType));
    if (stay.closed) return undefined;
    if (!(access instanceof ApiError)) {
      this.conferenceRoom.set(access.conference);
      const isJoined = await this.joinRoom(access.conference.roomUrl, access.accessToken, stay);
      if (stay.closed) return undefined;
      if (isJoined) return true;
    }
    this.leaveRoom();
    this.minimizedConferenceIsOpen.set(false);
    this.showError('dashboard.conference.join.failed');
    return false;
  }

  leaveRoom(): void {
    this.stay()?.unsubscribe();
    for (const source of this.sources) source.stop();
    void this.lkRoom?.disconnect();
    this.lkRoom = null;
    this.stay.set(null);
    this.isConnected.set(false);
    this.isInterrupted.set(false);
    this.conferenceRoom.set(null);
    this.participants$.next([]);
    this.meetingRuntime.next(NO_TIME);
    this.invitedPeople.clear();
  }

  async toggleWebcam(): Promise<void> {
    return this.camera.track ? this.camera.stop() : this.switchWebcam();
  }

  async toggleMicrophone(): Promise<void> {
    return this.microphone.track ? this.microphone.stop() : this.switchMic();
  }

  async toggleScreenshare(): Promise<void> {
    if (this.screen.track) return this.screen.stop();
    await this.publish(this.screen, 'screen_share', async () => {
      // A picker that the user closes counts as a refusal.
      const [track] = (await this.capturer.getDisplayMedia().catch(() => null))?.getVideoTracks() ?? [];
      return track ? new LocalVideoTrack(track) : null;
    });
  }

  /** Moves what is switched on to these devices. What is off stays off. */
  switchDevices({ audioInputId, videoInputId }: PreferredDevices): void {
    if (this.microphone.track && audioInputId) void this.switchMic(audioInputId);
    if (this.camera.track && videoInputId) void this.switchWebcam(videoInputId);
  }

  /** Yields the link to the room. */
  async inviteUsers(roomId: number, users: readonly User[]): Promise<string | ApiError> {
    if (!users.length)
      throw new Error(
        '[ERROR] ConferenceService.inviteUsers expected users to be not empty, got empty list.',
      );
    const ids = users.map(({ id }) => id);
    const link = await firstValueFrom(this.api.invite(roomId, ids));
    if (!(link instanceof ApiError) && this.conferenceRoom()?.id === roomId) this.invitedPeople.add(users);
    return link;
  }

  private async joinRoom(url: string, token: string, stay: Subscription): Promise<boolean> {
    const room = (this.lkRoom = this.createRoom());
    room.once(RoomEvent.SignalConnected, () => stay.closed || this.onSignalConnected(room, stay));
    room.on(RoomEvent.LocalTrackPublished, ({ track }) => {
      // After a lost connection the library opens and publishes its tracks again, even one switched off meanwhile.
      if (!track || this.sources.some((source) => source.track === track)) return;
      track.stop();
      room.localParticipant.unpublishTrack(track).catch(() => undefined);
    });
    try {
      await room.connect(url, token);
    } catch (error) {
      if (!stay.closed) console.error('[ERROR] ConferenceService.joinRoom an error occured, see ', error);
      return false;
    }
    // A room that was left reports this late, when the next conference may have begun.
    room.on(
      RoomEvent.ConnectionStateChanged,
      (state) => stay.closed || this.isInterrupted.set(state !== ConnectionState.Connected),
    );
    room.on(RoomEvent.Disconnected, () => stay.closed || this.leaveRoom());
    return true;
  }

  private onSignalConnected(room: Room, stay: Subscription): void {
    this.isConnected.set(true);
    const joinDate = Date.now();
    stay.add(
      interval(1000).subscribe(() =>
        this.meetingRuntime.next(elapsedTime(Math.abs(Date.now() - joinDate) / 1000)),
      ),
    );
    stay.add(
      trackReferencesObservable(room, [Camera, Microphone], { onlySubscribed: false }).subscribe(
        ({ participants }) => this.participants$.next(participants),
      ),
    );
    this.microphone.isOnHold = this.micOnJoin;
    this.camera.isOnHold = this.videoOnJoin;
    // A call may have been answered while the room was being reached.
    if (!this.calls.isTalking) this.resume();
  }

  /** A shared screen stays off: browsers let the user choose it each time. */
  private resume(): void {
    if (this.microphone.isOnHold) void this.switchMic();
    if (this.camera.isOnHold) void this.switchWebcam();
  }

  private switchWebcam(deviceId?: string): Promise<void> {
    return this.publish(this.camera, 'camera', async (isWanted) => {
      const exact = deviceId ?? (await this.findDevices(false, true)).videoInputId;
      if (!exact || !isWanted()) return null;
      return createLocalVideoTrack({ deviceId: { exact }, resolution: VideoPresets.h720.resolution });
    });
  }

  private switchMic(deviceId?: string): Promise<void> {
    return this.publish(this.microphone, 'microphone', async (isWanted) => {
      const exact = deviceId ?? (await this.findDevices(true, false)).audioInputId;
      if (!exact || !isWanted()) return null;
      return createLocalAudioTrack({ deviceId: { exact }, noiseSuppression: false });
    });
  }

  /** Browsers name their devices only after access was granted. */
  private async findDevices(microphone: boolean, camera: boolean) {
    await this.support.askForPermissionsAndReload(microphone, camera).catch(() => undefined);
    return this.support.getDevices();
  }

  private async publish(
    source: LocalSource,
    name: string,
    open: (isWanted: () => boolean) => Promise<LocalTrack | null>,
  ): Promise<void> {
    const room = this.lkRoom;
    if (!room || !this.isConnected()) return;
    await source.publish(room.localParticipant, name, open).catch((error: unknown) => {
      console.error(`[ERROR] ConferenceService.publish failed to publish the ${name}, see error`, error);
      if (room === this.lkRoom) this.showError('dashboard.conference.publishFailed');
    });
  }

  private showError(text: string): void {
    this.messages.showToastWithHtml(DialogMessageKind.error, text).subscribe();
  }
}
