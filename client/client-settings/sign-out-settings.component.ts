/*
 * Shows the settings page for signing out and asks for confirmation in a modal before it navigates
 * to the logout route. One signal decides whether the modal exists; the button on the page sets
 * it, while cancelling or closing the modal clears it. Apart from that, the page works the
 * navigation bar through a shared service: swipes show or hide it, and on a mobile browser an icon
 * brings it back while it is hidden.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import {
  ModalContentComponent,
  ModalFooterComponent,
  ModalHeadComponent,
} from '@kit/modal/modal-slots.component';
import { ModalComponent } from '@kit/modal/modal.component';
import { CardComponent } from '@kit/panels/card.component';
import { TranslatePipe } from '@ngx-translate/core';

@Component({
  selector: 'app-sign-out-settings',
  imports: [
    ButtonComponent,
    CardComponent,
    IconComponent,
    ModalComponent,
    ModalContentComponent,
    ModalFooterComponent,
    ModalHeadComponent,
    TranslatePipe,
    TouchHandlerDirective,
  ],
  template: `
    <section
      appTouchHandler
      class="sheet"
      [disableDefaultCtxMenu]="false"
      (onRightSwipe)="panes.setShowNavigationbar(true)"
      (onLeftSwipe)="panes.setShowNavigationbar(false)"
    >
      <h1>
        @if (isNavigationHidden()) {
          <app-icon
            [icon]="icons.ActionBackwards"
            [hasButtonBehaviour]="true"
            [ariaLable]="'dashboard.navigation.label' | translate"
            (click)="showNavigation($event)"
          />
        }
        <app-icon [icon]="icons.SignOut" />
        {{ 'dashboard.settings.signOut.title' | translate }}
      </h1>
      <app-card description="dashboard.settings.signOut.description">
        <app-button
          type="button"
          text="dashboard.settings.signOut.button"
          [buttonType]="looks.ContainedButton"
          (clicked)="confirmLogout.set(true)"
        />
      </app-card>
    </section>
    @if (confirmLogout()) {
      <app-modal [width]="500" (close)="confirmLogout.set(false)">
        <app-modal-head>{{ 'dashboard.settings.signOut.modal.title' | translate }}</app-modal-head>
        <app-modal-content>{{ 'dashboard.settings.signOut.modal.desc' | translate }}</app-modal-content>
        <app-modal-footer>
          <app-button
            type="button"
            text="dashboard.settings.signOut.modal.cancel"
            [buttonType]="looks.TextButton"
            (clicked)="confirmLogout.set(false)"
          />
          <app-button
            type="button"
            text="dashboard.settings.signOut.modal.confirm"
            [buttonType]="looks.ContainedButton"
            (clicked)="logout()"
          />
        </app-modal-footer>
      </app-modal>
    }
  `,
  styles: `
    :host {
      display: grid;
      padding-inline-start: var(--space-2);
    }

    :host-context(.phone) {
      padding: 0;
    }

    .sheet {
      flex-direction: column;
      gap: var(--space-4);
      padding: var(--space-6);
      overflow: auto;
    }

    h1 {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      font: var(--type-title);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SignOutSettingsComponent {
  private readonly router = inject(Router);

  /**
   * Has to stand above `isNavigationShown`, whose initialiser already reads it.
   */
  protected readonly panes = inject(ResponsiveWebAppService);
  /**
   * The template reaches only members of the class, so the enums are handed on as fields.
   */
  protected readonly icons = IconBaseEnum;
  protected readonly looks = ButtonEnum;
  protected readonly confirmLogout = signal(false);
  /**
   * With `requireSync` the signal has a value from the start and never yields undefined; in
   * return, `toSignal` throws if the observable does not emit at once on subscription.
   */
  private readonly isNavigationShown = toSignal(this.panes.showNavigationbar$, { requireSync: true });
  /**
   * Read once when the component is created, unlike the state of the bar, which is followed.
   */
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;
  /** A phone puts the bar away with the first tap beside it, and not everybody tries a swipe. */
  protected readonly isNavigationHidden = computed(() => this.isMobile && !this.isNavigationShown());

  /**
   * Needs the click event itself, since the same click goes on to the elements around the icon
   * unless it is stopped here.
   */
  protected showNavigation(event: Event): void {
    event.stopPropagation(); // the dashboard would hide it again
    this.panes.setShowNavigationbar(true);
  }

  /**
   * Signs nobody out by itself: the work belongs to the route. The promise of the navigation is
   * dropped on purpose, and `confirmLogout` stays set, so the modal remains until the page is
   * left.
   */
  protected logout(): void {
    void this.router.navigateByUrl('/logout');
  }
}
