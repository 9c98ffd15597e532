import { Directive } from '@angular/core';

import { InfiniteScrollDirective } from '../directives/infinite-scroll.directive';

/** Gives the keyboard lists their `scrolled`. A class of its own, as an element cannot carry one directive twice. */
@Directive()
export class ScrolledDirective extends InfiniteScrollDirective {}
