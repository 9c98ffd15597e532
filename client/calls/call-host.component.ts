import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { ScreensharingChooseScreenComponent } from './screen/screensharing-choose-screen.component';

/** What calls show above every signed-in screen. */
@Component({
  selector: 'app-call-host',
  imports: [ScreensharingChooseScreenComponent],
  template: `
    @defer (when isShellApp) {
      <app-screensharing-choose-screen />
    }
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CallHostComponent {
  protected readonly isShellApp = inject(ShellBridgeService).isShellApp;
}
