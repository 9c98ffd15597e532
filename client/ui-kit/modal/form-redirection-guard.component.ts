import {
  ChangeDetectionStrategy,
  Component,
  effect,
  inject,
  input,
  model,
  type OnDestroy,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { Store } from '@ngrx/store';

import { SetCurrentlyEditingFormAction } from '@core/store/currently-editing-form';

/** Wraps a form. While it is open, a click on a desktop notice asks before it leads away; a navigation closes the form. */
@Component({
  selector: 'app-form-redirection-guard',
  template: '<ng-content />',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class FormRedirectionGuardComponent implements OnDestroy {
  readonly visible = model<boolean | null | undefined>(false);
  /** Keeps the form open when the address changes. */
  readonly disableAutomaticClosing = input(false);
  private readonly store = inject(Store);

  /** Only a guard that was open says that editing has ended: another form may be open. */
  private isAnnounced = false;

  constructor() {
    inject(Router)
      .events.pipe(takeUntilDestroyed())
      .subscribe((event) => {
        if (event instanceof NavigationEnd && !this.disableAutomaticClosing()) this.visible.set(false);
      });
    effect(() => this.announce(!!this.visible()));
  }

  ngOnDestroy(): void {
    this.visible.set(false);
    this.announce(false);
  }

  private announce(isEditing: boolean): void {
    if (isEditing === this.isAnnounced) return;
    this.isAnnounced = isEditing;
    this.store.dispatch(new SetCurrentlyEditingFormAction(isEditing));
  }
}
