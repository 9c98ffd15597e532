import { Directive, type OnDestroy } from '@angular/core';
import { Subject } from 'rxjs';

/** Base of components that follow streams: each subscription ends with "takeUntil(this.ngUnsubscribe)". */
@Directive()
export abstract class BaseComponent implements OnDestroy {
  protected readonly ngUnsubscribe = new Subject<void>();

  ngOnDestroy(): void {
    this.ngUnsubscribe.next();
    this.ngUnsubscribe.complete();
  }
}
