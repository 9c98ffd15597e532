/*
 * Mirrors the current capture of the ScreenCapturerService in a floating window. The component
 * itself stays hidden: its template only supplies the video, and an effect opens or closes the
 * window as the capture and the dialog's visibility change.
 */
import {
  ChangeDetectionStrategy,
  Component,
  effect,
  inject,
  type TemplateRef,
  viewChild,
} from '@angular/core';
import { FloatingWindowService } from '@kit/window/floating-window.service';
import { TranslatePipe } from '@ngx-translate/core';
import { ScreenCapturerService } from './screen-capturer.service';

const WINDOW_ID = 'screen-recording';

/** Shows a running recording in a floating window while no upload dialog does. */
@Component({
  selector: 'app-floating-recording',
  imports: [TranslatePipe],
  template: `
    <ng-template #content>
      <video
        autoplay
        [muted]="true"
        [srcObject]="capturer.currentCapture()?.stream ?? null"
        [attr.aria-label]="'dashboard.navigation.titles.screenRecording' | translate"
      ></video>
    </ng-template>
  `,
  styles: `
    :host {
      display: none;
    }

    video {
      display: block;
      width: 200px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class FloatingRecordingComponent {
  protected readonly capturer = inject(ScreenCapturerService);
  private readonly content = viewChild.required<TemplateRef<void>>('content');

  constructor() {
    const windows = inject(FloatingWindowService);
    effect((onCleanup) => {
      const capture = this.capturer.currentCapture();
      if (!capture || this.capturer.isShownInDialog()) return;
      // A recording without a chat passes undefined here, as it has no upload dialog to open.
      windows.displayWindow(this.content(), WINDOW_ID, capture.chat?.openUploadDialog);
      // Runs before the effect's next run and on destruction, so the window goes when the
      // recording ends or a dialog takes over.
      onCleanup(() => windows.closeWindow(WINDOW_ID));
    });
  }
}
