/*
 * Shows a failure message with a retry button and leaves the loading itself to the host, which
 * listens to retry. That output fires from two sources: a click on the button, and the reconnect$
 * of a ServerLine if one is provided.
 */
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  inject,
  Injector,
  input,
  output,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { TranslatePipe } from '@ngx-translate/core';

import { ButtonComponent } from '../button/button.component';
import { IconComponent } from '../icon/icon.component';
import { ServerLine } from './server-line';

/** Says that something could not be loaded, and offers to try again. It does so by itself when the line is back. */
@Component({
  selector: 'app-load-failed',
  imports: [ButtonComponent, IconComponent, TranslatePipe],
  host: { role: 'alert' },
  template: `
    <app-icon [icon]="isCutOff ? 'wifiError' : 'alert'" />
    <p>
      {{ text() | translate }}
      @if (isCutOff) {
        <span>{{ 'dashboard.connectionError' | translate }}</span>
      }
    </p>
    <app-button
      type="button"
      text="globalError.action.Retry"
      buttonType="textButton"
      [buttonSmall]="true"
      (mousedown)="$event.preventDefault()"
      (clicked)="retry.emit()"
    />
  `,
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      justify-content: center;
      gap: var(--space-2) var(--space-3);
      padding: var(--space-4);
      color: var(--text-soft);
      text-align: center;
    }

    app-icon {
      flex: none;
      width: 24px;
      height: 24px;
    }

    app-button {
      border-radius: var(--radius-m);
      box-shadow: inset 0 0 0 1px var(--line-control);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LoadFailedComponent {
  /** Translation key. */
  readonly text = input('shared.components.loadFailed');
  /**
   * The host cannot tell a click from a reconnection; both arrive as the same event without a
   * value.
   */
  readonly retry = output<void>();
  /**
   * Optional, so the message also works where no ServerLine is provided. It then has only its
   * button.
   */
  private readonly line = inject(ServerLine, { optional: true });
  /**
   * Kept for afterNextRender, which is called later from a subscription, where there is no
   * injection context to take it from.
   */
  private readonly injector = inject(Injector);

  /**
   * Read once at creation: icon and extra sentence tell how the line was when the loading failed
   * and do not change afterwards.
   */
  protected readonly isCutOff = !!this.line?.isInterrupted;

  constructor() {
    this.line?.reconnect$
      .pipe(takeUntilDestroyed())
      // A screen that loads anew by itself has taken this away by then.
      .subscribe(() => afterNextRender(() => this.retry.emit(), { injector: this.injector }));
  }
}
