/*
 * Draws a message's place as a static map for print and as an interactive one otherwise, with a
 * line below it for live locations. That line hangs on liveUntil, which turns null when the
 * message says the sharing has ended or when the time is up. As passing time alone does not make a
 * signal change, the constructor keeps a timer for the end, which sets the now signal and so has
 * liveUntil computed again. Cancelling goes through the actions service.
 */
import { ChangeDetectionStrategy, Component, computed, effect, inject, input, signal } from '@angular/core';
import { type Message, MessageTypeEnum } from '@core/models/chats/message';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import type { Coordinates } from '@widgets/maps/coordinates';
import { MapboxMarkerComponent } from '@widgets/maps/mapbox-marker.component';
import { MapboxComponent } from '@widgets/maps/mapbox.component';
import { StaticMapboxComponent } from '@widgets/maps/static-mapbox.component';
import { MessageActionsService } from '../actions/message-actions.service';
import { personAt } from './person-at';

/** The map in a bubble, and below it the state of a live location. */
@Component({
  selector: 'app-message-location',
  imports: [
    FormatDatePipe,
    IconButtonComponent,
    MapboxComponent,
    MapboxMarkerComponent,
    StaticMapboxComponent,
    TranslatePipe,
  ],
  template: `
    @let person = personAt(message());
    @let center = place();
    @if (center && printMode()) {
      <app-static-mapbox class="map" [center]="center" [showCoordinates]="true" />
    } @else if (center) {
      <app-mapbox
        class="map"
        role="group"
        [attr.aria-label]="'dashboard.chats.chat.chatAnswer.location' | translate"
        controlPosition="top-left"
        [center]="center"
        [scrollZoom]="false"
        [showControls]="true"
      >
        <app-mapbox-marker
          [coordinates]="center"
          [image]="person?.image ?? ''"
          [userName]="person?.name ?? ''"
          [isSelected]="true"
        />
      </app-mapbox>
    }
    @if (isLive()) {
      <div class="live">
        @if (liveUntil(); as until) {
          <div>
            <b>{{ 'dashboard.chats.chat.chatMessage.cancelLiveLocation.title' | translate }}</b>
            {{ 'dashboard.chats.chat.chatMessage.cancelLiveLocation.until' | translate }}
            {{ until | formatDate: 'HH:mm' }}
          </div>
          @if (message().ownMessage && !printMode()) {
            <app-icon-button
              hoverText="dashboard.chats.chat.chatMessage.cancelLiveLocation"
              balloonPosition="up"
              icon="locationSlash"
              [primary]="true"
              [disabled]="isCancelling()"
              (clicked)="cancel()"
            />
          }
        } @else {
          {{ 'dashboard.chats.chat.chatMessage.liveLocation.ended' | translate }}
        }
      </div>
    }
  `,
  styles: `
    :host {
      display: block;
    }

    .map {
      height: 250px;
      border-radius: var(--radius-l);
    }

    .live {
      display: flex;
      align-items: center;
      justify-content: space-between;
      height: 48px;
      padding: var(--space-2) var(--space-2) 0;
      color: var(--text-soft);
      font: var(--type-note);
    }

    b {
      display: block;
      color: var(--text);
      font: var(--type-label);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MessageLocationComponent {
  readonly message = input.required<Message>();
  /** None when it cannot be read. */
  readonly place = input.required<Coordinates | null>();
  readonly printMode = input(false);
  private readonly actions = inject(MessageActionsService);

  protected readonly personAt = personAt;
  protected readonly isCancelling = signal(false);
  /**
   * Set by the timer alone, so between its changes it lags behind the clock.
   */
  private readonly now = signal(Date.now());
  protected readonly isLive = computed(() => this.message().type === MessageTypeEnum.LiveLocation);
  /** Null once its time is over or its sender has ended it. */
  protected readonly liveUntil = computed(() => {
    // The server's value counts seconds: 600 becomes 600000 ms, and from that very millisecond on
    // the result is null. A missing value counts as 0 and thus as over. Reading now makes the
    // timer trigger a new computation, and holds even if the timer fires a moment early;
    // Date.now() covers a message that changes while now is old.
    const { location } = this.message();
    const until = (location?.liveUntil ?? 0) * 1000;
    return location?.end || until <= Math.max(this.now(), Date.now()) ? null : new Date(until);
  });

  constructor() {
    // The server reports a location that its sender ends, but not one whose time runs out.
    effect((onCleanup) => {
      // A changed end time runs the effect again, and the cleanup clears the former timer first,
      // so at most one is pending. The cleanup also runs on destruction. Without an end time no
      // timer is set.
      const until = this.liveUntil()?.getTime();
      if (!until) return;
      const timer = setTimeout(() => this.now.set(until), until - Date.now());
      onCleanup(() => clearTimeout(timer));
    });
  }

  /**
   * Just locks the button while the call runs. The line below the map changes when the message
   * input brings the ended location, not through anything set here.
   */
  protected async cancel(): Promise<void> {
    this.isCancelling.set(true);
    await this.actions.cancelSharingLocation(this.message().id);
    this.isCancelling.set(false);
  }
}
