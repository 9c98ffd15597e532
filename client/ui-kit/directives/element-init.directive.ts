import { Directive, type OnDestroy, type OnInit, output } from '@angular/core';

/** Reports once that its element is in the page. */
@Directive({ selector: '[appElementInit]' })
export class ElementInitDirective implements OnInit, OnDestroy {
  readonly appElementInit = output<void>();
  private timer?: ReturnType<typeof setTimeout>;

  ngOnInit(): void {
    this.timer = setTimeout(() => this.appElementInit.emit(), 10);
  }

  ngOnDestroy(): void {
    clearTimeout(this.timer);
  }
}
