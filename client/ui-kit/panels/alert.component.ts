import { ChangeDetectionStrategy, Component, input } from '@angular/core';

/** The result of a form, or a warning. Its text is the host's content. */
@Component({
  selector: 'app-alert',
  template: '<div [class]="\'alert \' + type()"><ng-content /></div>',
  styles: `
    :host {
      display: block;
    }

    .alert {
      padding: var(--space-3);
      border: 1px solid currentColor;
      border-radius: var(--radius-m);
      color: var(--text);
      font: var(--type-note);
    }

    .info {
      color: var(--news-text);
    }

    .danger {
      color: var(--danger);
    }

    .success {
      color: var(--success-text);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[attr.role]': "type() === 'danger' ? 'alert' : 'status'" },
})
export class AlertComponent {
  readonly type = input<'danger' | 'info' | 'success'>('info');
}
