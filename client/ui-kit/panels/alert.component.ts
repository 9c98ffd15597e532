import { ChangeDetectionStrategy, Component, input } from '@angular/core';

import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';

/** The result of a form, or a warning. Its text is the host's content. */
@Component({
  selector: 'app-alert',
  imports: [IconComponent],
  template: `
    <div [class]="'alert ' + type()">
      <app-icon [icon]="icons[type()]" />
      <div><ng-content /></div>
    </div>
  `,
  styles: `
    :host {
      display: block;
    }

    .alert {
      display: flex;
      gap: 10px;
      padding: var(--space-3);
      border: 1px solid currentColor;
      border-radius: var(--radius-m);
      font: var(--type-note);
      --icon-ink: currentColor;
    }

    .info {
      border-color: var(--line-control);
      color: var(--text);
    }

    .danger {
      background: var(--danger-soft);
      border-color: transparent;
      color: var(--danger);
    }

    .success {
      color: var(--success-text);
    }

    app-icon {
      width: 18px;
      height: 18px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[attr.role]': "type() === 'danger' ? 'alert' : 'status'" },
})
export class AlertComponent {
  readonly type = input<'danger' | 'info' | 'success'>('info');

  protected readonly icons = {
    danger: IconBaseEnum.Alert,
    info: IconBaseEnum.Info,
    success: IconBaseEnum.CheckCircle,
  };
}
