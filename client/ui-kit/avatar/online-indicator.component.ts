import { ChangeDetectionStrategy, Component, effect, inject, input, model } from '@angular/core';

import { OnlineStatusService } from '@core/services/online-status.service';
import { TranslatePipe } from '@ngx-translate/core';

import { BaseComponent } from '../base.component';

/** The dot of a user who is online; it follows the user as long as it is shown. */
@Component({
  selector: 'app-online-indicator',
  imports: [TranslatePipe],
  template: `
    @if (isOnline()) {
      <span role="img" [attr.aria-label]="'shared.avatar.online' | translate"></span>
    }
  `,
  styles: `
    :host,
    span {
      display: block;
      width: 100%;
      height: 100%;
    }

    /* The ring has the colour of the surface below; a parent on another surface names it in "--under". */
    span {
      border-radius: var(--radius-full);
      background: var(--success);
      box-shadow: 0 0 0 2px var(--under, var(--desk));
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class OnlineIndicatorComponent extends BaseComponent {
  readonly isOnline = model(false);
  readonly userId = input<number>();
  private readonly updates = inject(OnlineStatusService);

  constructor() {
    super();
    effect((onCleanup) => {
      const userId = this.userId();
      if (userId === undefined) return;
      // Asked again with each new flag: one from the record of a slow answer may be older than what is known.
      this.isOnline();
      const subscription = this.updates
        .onlineStatusUpdates(userId)
        .subscribe((isOnline) => this.isOnline.set(isOnline));
      onCleanup(() => subscription.unsubscribe());
    });
  }
}
