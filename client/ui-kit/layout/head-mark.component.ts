import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { isNarrow } from '@core/services/current-window-width';
import { IconButtonComponent } from '../button/icon-button.component';
import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { ResponsiveWebAppService } from './responsive-web-app.service';

/**
 * The mark of an area. It begins the head of the area's list or, without one, of its content. A narrow window that has put
 * the navigation bar away shows the way back to it there.
 */
@Component({
  selector: 'app-head-mark',
  imports: [IconButtonComponent, IconComponent],
  template: `
    @if (isAlone()) {
      <app-icon-button
        hoverText="label.back"
        icon="thinArrowLeft"
        (clicked)="panes.setShowNavigationbar(true)"
      />
    } @else if (icon(); as icon) {
      <span class="head-mark"><app-icon [icon]="icon" /></span>
    }
  `,
  styles: `
    :host {
      flex: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class HeadMarkComponent {
  /** Without it, only the way back is shown. */
  readonly icon = input<`${IconBaseEnum}`>();

  protected readonly panes = inject(ResponsiveWebAppService);
  private readonly hasNavigation = toSignal(this.panes.showNavigationbar$, { requireSync: true });
  protected readonly isAlone = computed(() => isNarrow() && !this.hasNavigation());
}
