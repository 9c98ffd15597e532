/*
 * Switches between the info and members panels of a broadcast list, and moves keyboard focus along
 * with them. The mode chosen in BroadcastService passes through a computed that hides the panel
 * while the frame's own sidebar is active. That computed drives the template, the back layer on
 * narrow windows and the focus handling after rendering.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DOCUMENT,
  ElementRef,
  afterRenderEffect,
  computed,
  inject,
  input,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { BroadcastList } from '@api/broadcasts/broadcast-list';
import { isNarrow } from '@core/services/current-window-width';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';
import { injectBackLayer } from '@kit/overlay/back-layers';
import { BroadcastInfoTypeEnum, BroadcastService } from '../broadcast.service';
import { BroadcastInfoComponent } from './broadcast-info.component';
import { BroadcastMembersComponent } from './broadcast-members.component';

/** The panel beside a broadcast list's conversation. It makes way for the frame's right sidebar. */
@Component({
  selector: 'app-broadcasts-sidebar',
  imports: [BroadcastInfoComponent, BroadcastMembersComponent],
  template: `
    @switch (mode()) {
      @case ('info') {
        <app-broadcast-info [broadcast]="broadcast()" />
      }
      @case ('members') {
        <app-broadcast-members [broadcast]="broadcast()" />
      }
    }
  `,
  styles: `
    :host {
      display: flex;
      flex: none;
    }

    :host-context(.narrow) ::ng-deep app-aside {
      width: 100%;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(keydown.escape)': 'service.uncoverConversation()' },
})
export class BroadcastsSidebarComponent {
  readonly broadcast = input.required<BroadcastList>();
  private readonly frame = inject(RightSidebarService);
  private readonly document = inject(DOCUMENT);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly service = inject(BroadcastService);
  /**
   * With requireSync the stream must emit on subscription, or toSignal throws; in return the
   * signal is never undefined before a first value.
   */
  private readonly chosen = toSignal(this.service.sidebarMode$, { requireSync: true });

  /**
   * The chosen mode is left untouched while the frame's sidebar covers it, so the panel returns in
   * that mode once the other closes.
   */
  protected readonly mode = computed(() =>
    this.frame.activeSidebarType() ? BroadcastInfoTypeEnum.Hidden : this.chosen(),
  );
  private opener?: HTMLElement;

  constructor() {
    const { Hidden, Info, Members } = BroadcastInfoTypeEnum;
    // Going back retraces the panels: from Members to Info, then from Info to Hidden.
    injectBackLayer(
      () => isNarrow() && this.mode() !== Hidden,
      () => this.service.setSidebarMode(this.mode() === Members ? Info : Hidden),
    );
    // Starting from the current mode makes the first run of the effect return early, so a panel
    // present from the start takes no focus.
    let shown = this.mode();
    // Runs after rendering because moveFocus searches the DOM for the new panel's controls.
    afterRenderEffect(() => {
      if (this.mode() === shown) return;
      shown = this.mode();
      this.moveFocus();
    });
  }

  /** Takes the keyboard into a panel that the user opened, and back out when it closes. */
  private moveFocus(): void {
    const focused = this.document.activeElement as HTMLElement | null;
    // Finds nothing when the mode is Hidden, as no panel is drawn; the last line then falls back
    // to the opener.
    const first = this.element.querySelector<HTMLElement>('button, [tabindex="0"]');
    if (first && focused?.closest('app-broadcast-head')) this.opener = focused;
    // Lost with the panel before, the focus lies on the page or on the area around.
    else if (!focused?.contains(this.element)) return;
    (first ?? this.opener)?.focus({ preventScroll: true });
  }
}
