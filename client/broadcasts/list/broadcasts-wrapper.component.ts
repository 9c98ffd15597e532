/*
 * Lists the broadcasts it is given, narrowed by the search term kept in BroadcastService, and
 * passes a click on to that service as the new choice. Loading and failure states come from the
 * same service and are drawn below the rows, so lists already there stay usable during a reload.
 * An empty search result and an empty set of lists have different texts: with 3 lists and no
 * match, the first one appears.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { contains } from '@base/text/searching';
import type { BroadcastList } from '@api/broadcasts/broadcast-list';
import { WindowFocusService } from '@core/services/window-focus.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { HeadMarkComponent } from '@kit/layout/head-mark.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { BroadcastService } from '../broadcast.service';

/** The user's broadcast lists, one row each. */
@Component({
  selector: 'app-broadcasts-wrapper',
  imports: [
    HeadMarkComponent,
    IconButtonComponent,
    IconComponent,
    LoadFailedComponent,
    RovingListDirective,
    SpinnerComponent,
    TranslatePipe,
  ],
  template: `
    <div class="title">
      <app-head-mark />
      <h2>{{ 'dashboard.chats.chatList.broadcasts-title' | translate }}</h2>
      <app-icon-button
        hoverText="dashboard.chats.chatList.broadcasts-create.module.title.create"
        icon="addCircleOutline"
        (clicked)="service.edit()"
      />
    </div>
    @if (broadcasts().length) {
      <ul appRovingList [class.blurred]="hideChat()">
        @for (list of matches(); track list.id) {
          @let isSelected = list.id === selectedBroadcast()?.id;
          <li>
            <button
              type="button"
              [title]="list.name"
              [attr.aria-current]="isSelected || null"
              (pointerenter)="hoveredBroadcastId.set(list.id)"
              (pointerleave)="hoveredBroadcastId.set(null)"
              (click)="select(list)"
            >
              <app-icon icon="broadcast" [filled]="isSelected || list.id === hoveredBroadcastId()" />
              <bdi class="cut">{{ list.name }}</bdi>
            </button>
          </li>
        }
      </ul>
      @if (!matches().length) {
        <p>{{ 'dashboard.chats.chatList.noMatch' | translate }}</p>
      }
    }
    @if (isLoading()) {
      <app-spinner />
    } @else if (hasFailed()) {
      <app-load-failed (retry)="service.loadBroadcastLists()" />
    } @else if (!broadcasts().length) {
      <p>{{ 'dashboard.broadcasts.empty.list' | translate }}</p>
    }
  `,
  styleUrl: './broadcasts-wrapper.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BroadcastsWrapperComponent {
  readonly broadcasts = input.required<readonly BroadcastList[]>();
  /**
   * Undefined while no list is chosen; then no row with an id is marked as current.
   */
  readonly selectedBroadcast = input<BroadcastList>();
  protected readonly service = inject(BroadcastService);
  private readonly panes = inject(ResponsiveWebAppService);
  /**
   * Taken once on creation, so a later change of the setting shows when the component is made
   * anew.
   */
  private readonly hidesOnBlur = inject(TolvarinService).hideChatOnBlur;
  /**
   * With requireSync the source must emit as soon as it is subscribed to, otherwise toSignal
   * throws; in return the type has no undefined. The same holds for the three service streams
   * below.
   */
  private readonly hasFocus = toSignal(inject(WindowFocusService).hasWindowFocus$, { requireSync: true });

  /**
   * Lets the icon of the row under the pointer be filled like that of the chosen one; null when
   * the pointer is on no row.
   */
  protected readonly hoveredBroadcastId = signal<number | null>(null);
  /**
   * Blurs the names when the setting is on and the window has lost focus; with the setting off,
   * focus plays no part.
   */
  protected readonly hideChat = computed(() => this.hidesOnBlur && !this.hasFocus());
  protected readonly isLoading = toSignal(this.service.isLoading$, { requireSync: true });
  protected readonly hasFailed = toSignal(this.service.hasFailed$, { requireSync: true });
  private readonly searchTerm = toSignal(this.service.searchTerm$, { requireSync: true });
  /**
   * Recomputed when either the lists or the term change, keeping the order of the input.
   */
  protected readonly matches = computed(() =>
    this.broadcasts().filter(({ name }) => contains(name, this.searchTerm())),
  );

  /**
   * Clicking the list that is already chosen also hides both panes, which leads back to its
   * conversation.
   */
  protected select(list: BroadcastList): void {
    this.service.choose(list);
    this.panes.setShowBroadcastsList(false);
    this.panes.setShowNavigationbar(false);
  }
}
