/*
 * Shows one line with an icon, chosen by a value of three states: true gives the success text,
 * false the error text in the danger colour, and null draws no line at all. The host element
 * carries the `status` role and stays in the page while the line comes and goes, so screen readers
 * can announce a text that appears in it.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { IconComponent } from '../icon/icon.component';

/** Says below a control whether its last change was saved. */
@Component({
  selector: 'app-setting-notice',
  imports: [IconComponent, TranslatePipe],
  template: `
    @if (success() !== null) {
      <p [class.failed]="!success()">
        <app-icon [icon]="success() ? 'checkCircle' : 'alert'" [filled]="true" />
        {{ (success() ? successText() : errorText()) | translate }}
      </p>
    }
  `,
  styles: `
    :host {
      display: block;
    }

    p {
      display: flex;
      gap: 6px;
      color: var(--success-text);
      font: var(--type-note);
      --icon-ink: currentColor;
    }

    .failed {
      color: var(--danger);
    }

    app-icon {
      width: 16px;
      height: 18px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { role: 'status' },
})
export class SettingNoticeComponent {
  /** Null while there is nothing to say. */
  readonly success = input.required<boolean | null>();
  /** Translation keys. */
  readonly successText = input('dashboard.settings.profileInfo.general.success');
  readonly errorText = input('dashboard.settings.profileInfo.general.error');
}
