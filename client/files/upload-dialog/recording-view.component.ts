/*
 * Plays the running capture without sound and offers three ways on: minimising is left to the
 * host, while cancelling and saving go directly to the shared `ScreenRecorder`.
 */
import { ChangeDetectionStrategy, Component, inject, input, output } from '@angular/core';
import { ButtonComponent } from '@kit/button/button.component';
import { TranslatePipe } from '@ngx-translate/core';
import { ScreenRecorder } from './screen-recorder';

/** The live picture of a screen recording, and the ways to end it. */
@Component({
  selector: 'app-recording-view',
  imports: [ButtonComponent, TranslatePipe],
  template: `
    <video
      autoplay
      [muted]="true"
      [srcObject]="stream()"
      [attr.aria-label]="'dashboard.navigation.titles.screenRecording' | translate"
    ></video>
    <div>
      <app-button
        text="dashboard.chats.chat.chatUpload.minimize"
        buttonType="linkButton"
        (clicked)="minimize.emit()"
      />
      <app-button
        text="dashboard.chats.chat.chatUpload.cancelRecording"
        buttonType="textButton"
        (clicked)="recorder.cancelRecording()"
      />
      <app-button
        text="dashboard.chats.chat.chatUpload.saveRecording"
        buttonType="containedButton"
        (clicked)="recorder.stopRecording()"
      />
    </div>
  `,
  styles: `
    :host {
      display: contents;
    }

    video {
      flex: 1;
      width: 100%;
      min-height: 0;
    }

    div {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      justify-content: center;
      gap: var(--space-2);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RecordingViewComponent {
  /**
   * Never null here, although `DialogRecording.stream` can be, so the host may render this view
   * only while there is a stream.
   */
  readonly stream = input.required<MediaStream>();
  readonly minimize = output<void>();
  /**
   * Stopping and cancelling act on the recorder's current capture, not on the `stream` input. A
   * saved file does not come back through this view: `DialogRecording` receives it from
   * `videoReady$` and adds it if the key matches its target.
   */
  protected readonly recorder = inject(ScreenRecorder);
}
