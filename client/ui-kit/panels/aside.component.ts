/*
 * Lays out a panel as a title bar above a body that scrolls on its own. Projection sorts the
 * children: an app-aside-title goes to the top, everything else into the scrolling part. The host
 * element itself can take focus and is handed to catchLostFocus when the panel is created.
 */
import { ChangeDetectionStrategy, Component, ElementRef, inject } from '@angular/core';

import { catchLostFocus } from '../overlay/catch-lost-focus';

/** The panel at the end of the sheet; on narrow windows it floats over the page. */
@Component({
  selector: 'app-aside',
  template: `
    <ng-content select="app-aside-title" />
    <div class="content"><ng-content /></div>
  `,
  styles: `
    :host {
      display: block;
      flex: none;
      width: 310px;
      height: 100%;
      border-inline-start: 1px solid var(--line);
      background: var(--sheet);
      color: var(--text);
      outline-offset: -2px;
    }

    .content {
      height: calc(100% - 66px);
      overflow: hidden auto;
      scrollbar-width: thin;
    }

    @media (max-width: 1200px) {
      :host {
        position: absolute;
        inset-block: 0;
        inset-inline-end: 0;
        z-index: var(--layer-panel);
        max-width: 100%;
        box-shadow: var(--shadow-2);
      }
    }

    /* The right sidebar gives its panels their place and their border. */
    :host-context(app-sidebar-panel) {
      width: 100%;
      border: 0;
      box-shadow: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { tabindex: '-1' },
})
export class AsideComponent {
  /**
   * With tabindex -1 the host can be focused by script but is no stop for the Tab key.
   */
  constructor() {
    catchLostFocus(inject<ElementRef<HTMLElement>>(ElementRef).nativeElement);
  }
}
