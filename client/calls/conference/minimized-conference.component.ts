/*
 * Shows the running conference in brief: the room's name or the present trouble, the run time, the
 * user's own picture and the main controls. What it displays comes from signals of
 * `ConferenceService` and of the injected state, and presses go back to the service, so nothing is
 * stored here. Whether the window is open is also kept in the service, where the full view sets it
 * too.
 */
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { Router } from '@angular/router';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { TranslatePipe } from '@ngx-translate/core';
import { Track } from 'livekit-client';
import { CallControlComponent } from '../call-control.component';
import { injectConferenceState, leaveQuestion } from './conference-state';
import { ConferenceService } from './conference.service';
import { DeviceTogglesComponent } from './device-toggles.component';
import { trackOf } from './media/participant-signals';
import { VideoTrackComponent } from './media/video-track.component';

/** A conference in a small window, while the user works elsewhere. */
@Component({
  selector: 'app-minimized-conference',
  imports: [
    CallControlComponent,
    DeviceTogglesComponent,
    IconButtonComponent,
    IconComponent,
    ProfileImageComponent,
    TranslatePipe,
    VideoTrackComponent,
  ],
  template: `
    @let trouble = state.trouble();
    @let name = trouble ? (trouble | translate) : conference.conferenceRoom()?.name;
    <section class="theme--dark" [attr.aria-label]="'dashboard.conference.title' | translate">
      <header>
        <bdi class="cut" role="status" [title]="name ?? ''">{{ name }}</bdi>
        @if (!trouble) {
          <span role="timer" dir="ltr">{{ state.runtime() }}</span>
        }
        <app-icon-button
          hoverText="label.maximize"
          icon="screenMaximize"
          (clicked)="openFullscreenConference()"
        />
      </header>
      <div class="picture">
        @if (camera(); as camera) {
          <app-video-track [trackRef]="camera" />
        } @else {
          <app-profile-image [user]="userInfo" [sizePx]="80" />
        }
        @let number = state.participants().length;
        <span
          class="count"
          role="img"
          [attr.aria-label]="'dashboard.conference.count' | translate: { number }"
        >
          <app-icon icon="group" />{{ number }}
        </span>
      </div>
      <footer>
        <app-device-toggles
          [hasVideo]="state.hasVideo()"
          [hasAudio]="state.hasAudio()"
          [disabled]="!conference.isConnected()"
          (toggleVideo)="conference.toggleWebcam()"
          (toggleAudio)="conference.toggleMicrophone()"
        />
        @if (state.isSharing()) {
          <app-call-control
            look="filled"
            label="dashboard.conference.stopSharing"
            icon="autoPlay"
            [disabled]="!conference.isConnected()"
            (clicked)="conference.toggleScreenshare()"
          />
        }
        <app-call-control
          look="hang-up"
          label="dashboard.conference.leaveConferenceModal.title"
          icon="phoneEnd"
          (clicked)="leaveConference()"
        />
      </footer>
    </section>
  `,
  styleUrl: './minimized-conference.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MinimizedConferenceComponent {
  /**
   * The template calls it directly for the devices and for screen sharing. Those controls are
   * disabled until `isConnected`, whereas maximizing and leaving stay possible during a lost
   * connection.
   */
  protected readonly conference = inject(ConferenceService);
  private readonly router = inject(Router);
  private readonly dialogs = injectDialogs();
  /**
   * Supplies the profile image that takes the place of the picture while `camera` is undefined.
   */
  protected readonly userInfo = inject(TolvarinService).userInfo;
  protected readonly state = injectConferenceState();

  /**
   * Searches the list again whenever it changes. With no local participant yet, or with the camera
   * muted, the result is undefined. This has to stay a field initializer or move to the
   * constructor, because `trackOf` needs an injection context.
   */
  protected readonly camera = trackOf(
    computed(() => this.state.participants().find(({ isLocal }) => isLocal)),
    Track.Source.Camera,
  );

  /** A room closes this view when it opens. */
  protected openFullscreenConference(): void {
    // While a conference is held, the window stays until the room has rendered, so the controls
    // remain in sight during the navigation. With none held, it closes at once.
    if (!this.conference.isHeld()) this.conference.minimizedConferenceIsOpen.set(false);
    void this.router.navigateByUrl('/conference');
  }

  protected async leaveConference(): Promise<void> {
    // The question comes only while a conference is held; otherwise the first operand is false and
    // no dialog opens. A refusal returns before anything has changed, so the conference and the
    // window both stay.
    if (this.conference.isHeld() && !(await this.dialogs.confirm(leaveQuestion))) return;
    this.conference.leaveRoom();
    // The user stays on the current page, so the window is closed here and not by a change of
    // route.
    this.conference.minimizedConferenceIsOpen.set(false);
  }
}
