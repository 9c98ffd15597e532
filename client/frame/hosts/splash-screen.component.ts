/*
 * Lays a logo over the window for as long as the loading stream says so, and adds a message with
 * two buttons once a fixed time has passed. One button reloads the page; the other only emits an
 * event, and the parent decides what to open. The brand picks the style class and the logo.
 */
import { ChangeDetectionStrategy, Component, computed, inject, output, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Brands } from '@base/brands';
import { startAssetUrl } from '@core/environment/asset-url';
import { TolvarinService } from '@core/session/tolvarin.service';
import { SplashScreenService } from '@messaging/data-load/splash-screen.service';
import { TranslatePipe } from '@ngx-translate/core';

/** From then on the user is told that it takes long, and offered a way on. */
const PATIENCE_MS = 10_000;

/** Covers the window until the first chats are there or the login page opens. Its look is in splash.css. */
@Component({
  selector: 'app-splash-screen',
  imports: [TranslatePipe],
  template: `
    @if (isLoading()) {
      <div
        [class]="isPemo ? 'splash-screen splash-screen-pemo' : 'splash-screen'"
        animate.leave="splash-leave"
      >
        <img alt="" [src]="logo()" />
        @if (isLate()) {
          <div class="late" role="status">
            <p>{{ 'splash.late' | translate }}</p>
            <button type="button" class="link" (click)="reload()">{{ 'splash.reload' | translate }}</button>
            <button type="button" class="link" (click)="settings.emit()">
              {{ 'splash.serverSettings' | translate }}
            </button>
          </div>
        }
      </div>
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SplashScreenComponent {
  readonly settings = output<void>();
  private readonly session = inject(TolvarinService);

  protected readonly isPemo = this.session.appType === Brands.Pemo;
  /**
   * The stream must emit as soon as it is subscribed to, or toSignal throws. In return the signal
   * has a value from the first rendering on.
   */
  protected readonly isLoading = toSignal(inject(SplashScreenService).isLoading$, { requireSync: true });
  protected readonly isLate = signal(false);
  private readonly isLight = toSignal(this.session.isLightMode, { requireSync: true });
  /**
   * Pemo has one logo for both modes; otherwise dark mode turns logo_horizontal.svg into
   * logo_horizontal_dm.svg.
   */
  protected readonly logo = computed(() => {
    if (this.isPemo) return './assets/images/splashscreen-logo.pemo.svg';
    return startAssetUrl(`images/logo_horizontal${this.isLight() ? '' : '_dm'}.svg`);
  });

  constructor() {
    // Counts from the creation of the component, not from the start of loading. If loading has
    // ended by then, nothing shows, as the message lies inside the loading block.
    setTimeout(() => this.isLate.set(true), PATIENCE_MS);
  }

  /**
   * Templates cannot reach the global location, hence this method.
   */
  protected reload(): void {
    location.reload();
  }
}
