import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { RouterOutlet } from '@angular/router';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';

/** The frame of the user's settings. */
@Component({
  selector: 'app-client-settings',
  imports: [RouterOutlet, TouchHandlerDirective],
  template: `
    <div
      appTouchHandler
      class="sheet"
      [disableDefaultCtxMenu]="false"
      (onRightSwipe)="panes.setShowNavigationbar(true)"
      (onLeftSwipe)="panes.setShowNavigationbar(false)"
    >
      <router-outlet />
    </div>
  `,
  styles: `
    :host,
    .sheet {
      display: grid;
      grid-template: minmax(0, 1fr) / minmax(0, 1fr);
    }

    router-outlet {
      display: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ClientSettingsComponent {
  protected readonly panes = inject(ResponsiveWebAppService);
}
