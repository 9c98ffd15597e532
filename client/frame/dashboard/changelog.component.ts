/*
 * Shows the news of the running version in a dialog: a picture, a subtitle and a list whose
 * entries are links or plain text. The texts are taken from the session once, at creation, while
 * the picture follows the light mode.
 */
import { ChangeDetectionStrategy, Component, computed, inject, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Brands } from '@base/brands';
import { TolvarinService } from '@core/session/tolvarin.service';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';

/** What is new in this version. */
@Component({
  selector: 'app-changelog',
  imports: [DIALOG_PARTS],
  template: `
    <app-modal [width]="600" (close)="close.emit()">
      <app-modal-head>{{ 'dashboard.changelog.title' | translate }}</app-modal-head>
      <app-modal-content>
        <img alt="" [src]="picture()" />
        <h3>{{ subtitle | translate: { appBrand: session.appTitle, appVersion: session.appVersion } }}</h3>
        <ul>
          @for (feature of features; track $index) {
            <li>
              @if (feature.type === 'link') {
                <a class="link" target="_blank" rel="noopener noreferrer" [href]="feature.description">{{
                  feature.description
                }}</a>
              } @else {
                <bdi>{{ feature.description }}</bdi>
              }
            </li>
          }
        </ul>
      </app-modal-content>
    </app-modal>
  `,
  styles: `
    app-modal-content {
      white-space: normal;
    }

    img {
      width: 100%;
      aspect-ratio: 552 / 200;
    }

    h3 {
      margin-block: var(--space-4) var(--space-2);
      font: var(--type-heading);
      color: var(--text);
    }

    li {
      margin-inline-start: var(--space-4);
      list-style: disc;
      overflow-wrap: anywhere;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChangelogComponent {
  /**
   * The component does not remove itself; whoever shows it must react to this event.
   */
  readonly close = output<void>();
  protected readonly session = inject(TolvarinService);

  /**
   * An entry of type 'link' uses its description both as address and as label; any other entry is
   * shown as text, isolated so that its writing direction does not disturb the line.
   */
  protected readonly features = this.session.getChangelog();
  /**
   * Only this one brand gets the plain key, all others the welcome text. The template fills brand
   * name and version into either.
   */
  protected readonly subtitle =
    this.session.appType === Brands.Ostrel
      ? 'dashboard.changelog.subtitle'
      : 'dashboard.changelog.subtitle.welcome';
  private readonly isLight = toSignal(this.session.isLightMode, { requireSync: true });
  /**
   * Light mode gives whats_new_lm.svg, dark mode whats_new_dm.svg; a switch while the dialog is
   * open changes the picture.
   */
  protected readonly picture = computed(
    () => `./assets/images/whats-new/whats_new_${this.isLight() ? 'lm' : 'dm'}.svg`,
  );
}
