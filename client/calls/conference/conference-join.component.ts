/*
 * Shows the dialog before a conference, with a camera preview or the profile picture, the device
 * switches and the name field. The switches are kept twice: as signals for this view, and in the
 * fields of ConferenceService, which reads them once the room is connected. The `join` event
 * therefore carries no data, and the parent starts the joining. An effect keeps the previewed
 * camera in step with the video switch, and saving the device settings refreshes it as well.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  output,
  resource,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { Router } from '@angular/router';
import { Chat, type ChatReference } from '@core/models/chats/chat';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { chatTitle } from '@messaging/chats/chat-title';
import { ChatService } from '@messaging/chats/chat.service';
import { CameraPreviewComponent } from '@widgets/media/camera-preview.component';
import { CallControlComponent } from '../call-control.component';
import { ConferenceSettingsComponent } from './conference-settings.component';
import { ConferenceService } from './conference.service';
import { DeviceTogglesComponent } from './device-toggles.component';

/** Lets the user check their picture and choose what is on when they enter. */
@Component({
  selector: 'app-conference-join',
  imports: [
    CallControlComponent,
    CameraPreviewComponent,
    ConferenceSettingsComponent,
    DeviceTogglesComponent,
    DIALOG_PARTS,
    FormsModule,
    LabelInputComponent,
    ProfileImageComponent,
  ],
  template: `
    <app-modal [width]="510" [isPage]="true" (close)="abortJoin()">
      <app-modal-head>{{ 'dashboard.conference.join.joinBtn' | translate }}</app-modal-head>
      <app-modal-content>
        @if (chatName()) {
          <p class="place cut">
            <bdi>{{ chatName() }}</bdi>
          </p>
        }
        @if (vidOn()) {
          <app-camera-preview [deviceId]="cameraId()" />
        } @else {
          <div class="portrait"><app-profile-image [user]="userInfo" [sizePx]="136" /></div>
        }
        <div class="controls">
          <app-device-toggles
            [hasVideo]="vidOn()"
            [hasAudio]="micOn()"
            (toggleVideo)="toggleVideo()"
            (toggleAudio)="toggleMic()"
          />
          <app-call-control
            label="dashboard.conference.settingsModal.title"
            icon="settings"
            (clicked)="showSettingsModal.set(true)"
          />
        </div>
        <app-label-input [label]="'dashboard.conference.join.name' | translate" [(ngModel)]="name" />
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.conference.join.joinBtn"
          buttonType="containedButton"
          [disabled]="!name()"
          (clicked)="join.emit()"
        />
      </app-modal-footer>
    </app-modal>
    @if (showSettingsModal()) {
      <app-conference-settings (saved)="updateVideo()" (closed)="showSettingsModal.set(false)" />
    }
  `,
  styles: `
    .place {
      margin-block-end: var(--space-3);
      color: var(--text-soft);
    }

    /* In a low window the name must not slip below the edge. */
    app-camera-preview,
    .portrait {
      width: 100%;
      max-height: max(136px, 100vh - 462px);
    }

    .portrait {
      display: grid;
      place-items: center;
      aspect-ratio: 16 / 9;
      border-radius: var(--radius-m);
      background: var(--sunken);
    }

    .controls {
      display: flex;
      justify-content: center;
      gap: var(--space-2);
      margin-block: var(--space-4);
      --control-icon: 20px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ConferenceJoinComponent {
  /** The chat whose conference it is. */
  readonly place = input.required<ChatReference>();
  /**
   * Carries no choices: the service takes them from `videoOnJoin` and `micOnJoin` when the
   * connection stands.
   */
  readonly join = output<void>();
  private readonly chats = inject(ChatService);
  private readonly conference = inject(ConferenceService);
  private readonly support = inject(BrowserSupportService);
  private readonly router = inject(Router);
  protected readonly userInfo = inject(TolvarinService).userInfo;

  /**
   * Loads again whenever `place` changes, for example when the route moves to another chat while
   * the dialog stays open.
   */
  private readonly chat = resource({
    params: () => this.place(),
    loader: ({ params }) => this.chats.forceFindChat(params.id, params.type),
  });
  /** Who was only invited to the conference may not know the chat. */
  protected readonly chatName = computed(() => {
    // The value is undefined while the chat is loading. That and any answer that is not a Chat
    // give an empty name, and the template then leaves out the whole line.
    const chat = this.chat.value();
    return chat instanceof Chat ? chatTitle(chat) : '';
  });
  /**
   * Starts from the stored choice, so the dialog opens with the switches as the user last left
   * them.
   */
  protected readonly vidOn = signal(this.conference.videoOnJoin);
  protected readonly micOn = signal(this.conference.micOnJoin);
  /**
   * The join button stays disabled while this is empty, as it is at first when no user name is
   * known.
   */
  protected readonly name = signal(this.userInfo?.name ?? '');
  /**
   * Undefined while the video is off, and also when no camera could be found.
   */
  protected readonly cameraId = signal<string | undefined>(undefined);
  protected readonly showSettingsModal = signal(false);

  constructor() {
    // `updateVideo` reads `vidOn` before its first await, so the effect tracks it and runs again
    // after each toggle. Nothing read after an await would be tracked. `cameraId` is only written
    // there, so the effect does not trigger itself.
    effect(() => void this.updateVideo());
  }

  protected toggleVideo(): void {
    // The field is set first because both lines negate the old value of the signal. With `vidOn`
    // false, the field becomes true and then the signal becomes true. In the reverse order the
    // field would get false, the opposite of what the dialog shows.
    this.conference.videoOnJoin = !this.vidOn();
    this.vidOn.update((isOn) => !isOn);
  }

  /**
   * Needs no step for a device, unlike the video, since the dialog has no preview of the sound.
   * The order of the two writes matters here too.
   */
  protected toggleMic(): void {
    this.conference.micOnJoin = !this.micOn();
    this.micOn.update((isOn) => !isOn);
  }

  /**
   * Also called after the settings were saved, because a newly chosen camera does not change
   * `vidOn` and so would not wake the effect.
   */
  protected async updateVideo(): Promise<void> {
    if (!this.vidOn()) return this.cameraId.set(undefined);
    // Access is asked for the camera alone, and before the devices are listed, as browsers name
    // them only once it is granted. A refusal is swallowed, so the listing is still tried.
    await this.support.askForPermissionsAndReload(false, true).catch(() => undefined);
    // A failed listing gives null and thus an undefined id, rather than a rejected promise that
    // nobody handles.
    this.cameraId.set((await this.support.getDevices().catch(() => null))?.videoInputId);
  }

  protected abortJoin(): void {
    // A step back would else open the dialog again.
    void this.router.navigateByUrl('/chats', { replaceUrl: true });
  }
}
