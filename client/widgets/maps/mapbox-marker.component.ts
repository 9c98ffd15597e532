/*
 * Places a picture, or a pin in its stead, at a geographic point of the map component around it.
 * The coordinates are projected to pixels and applied as a CSS translation on the host. Name and
 * times feed an optional popup.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, linkedSignal } from '@angular/core';
import { IconComponent } from '@kit/icon/icon.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import type { Coordinates } from './coordinates';
import { MapboxComponent } from './mapbox.component';

/** A person's picture at a place on the enclosing map. */
@Component({
  selector: 'app-mapbox-marker',
  imports: [FormatDatePipe, IconComponent, TranslatePipe],
  template: `
    <div
      class="picture"
      role="img"
      [attr.aria-label]="userName() || ('shared.components.map.marker' | translate)"
    >
      @if (picture(); as source) {
        <img alt="" draggable="false" [src]="source" (error)="picture.set('')" />
      } @else {
        <app-icon icon="locationPin" />
      }
    </div>
    @if (userName() && times().length) {
      <div class="popup">
        <b dir="auto">{{ userName() }}</b>
        @for (line of times(); track line.label) {
          <div dir="auto">{{ line.label | translate }} {{ line.date | formatDate: 'DD.MM.YY | HH:mm' }}</div>
        }
      </div>
    }
  `,
  styleUrl: './mapbox-marker.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '[style.translate]': 'position()',
    '[class.placed]': 'position()',
    '[class.selected]': 'isSelected()',
  },
})
export class MapboxMarkerComponent {
  readonly coordinates = input.required<Coordinates>();
  /** Address of the picture. */
  readonly image = input('');
  readonly isSelected = input(false);
  /**
   * Labels the picture for screen readers, and the popup needs it as well: without a name the
   * times are not shown.
   */
  readonly userName = input('');
  /** Unix seconds, like `lastUpdate`. With either of them the marker has a popup. */
  readonly liveUntil = input<number | null>(null);
  readonly lastUpdate = input<number | null>(null);
  /**
   * Taken from the enclosing component, so a marker cannot be created outside an
   * `app-mapbox`-style parent that provides it.
   */
  private readonly map = inject(MapboxComponent).map;

  /**
   * Writable, so a failed image can set it to empty and bring up the pin. A new address in `image`
   * replaces that again.
   */
  protected readonly picture = linkedSignal(() => this.image());
  protected readonly position = computed(() => {
    const [latitude, longitude] = this.coordinates();
    // The library expects longitude first, while `Coordinates` holds latitude first; passing the
    // pair on unchanged would misplace the marker.
    const point = this.map()?.project([longitude, latitude]);
    // Undefined while there is no map, so the host gets neither a translation nor the `placed`
    // class.
    return point && `${point.x}px ${point.y}px`;
  });
  /**
   * Null and 0 yield no line. JavaScript dates count milliseconds, hence the factor: 60 seconds
   * become 60000.
   */
  protected readonly times = computed(() =>
    [
      {
        label: 'dashboard.chats.sidebar.chatInfo.liveLocations.modal.description.liveUntil',
        seconds: this.liveUntil(),
      },
      {
        label: 'dashboard.chats.sidebar.chatInfo.liveLocations.modal.description.lastUpdate',
        seconds: this.lastUpdate(),
      },
    ].flatMap(({ label, seconds }) => (seconds ? [{ label, date: new Date(seconds * 1000) }] : [])),
  );
}
