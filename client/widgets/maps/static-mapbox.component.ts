import { ChangeDetectionStrategy, Component, computed, inject, input, linkedSignal } from '@angular/core';
import { MapConfig } from '@core/environment/map-config';
import { TolvarinService } from '@core/session/tolvarin.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { Coordinates } from './coordinates';
import { MapboxService } from './mapbox.service';

const PIN_COLOUR = '6d95c7';

/** A picture of a map with a pin, for quotes and for paper. The messaging server fetches it from the map service. */
@Component({
  selector: 'app-static-mapbox',
  imports: [TranslatePipe],
  template: `
    <img [src]="source()" [alt]="'shared.components.map.title' | translate" (error)="source.set(fallback)" />
    @if (showCoordinates() && source() === fallback) {
      <span dir="ltr">{{ center().join(', ') }}</span>
    }
  `,
  styles: `
    :host {
      display: flex;
      flex-direction: column;
      overflow: hidden;
    }

    img {
      flex: 1;
      width: 100%;
      min-height: 0;
      object-fit: cover;
    }

    span {
      padding: var(--space-1);
      background: var(--sheet);
      font: var(--type-meta);
      text-align: center;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class StaticMapboxComponent {
  readonly center = input.required<Coordinates>();
  readonly zoom = input(15);
  /** Of the picture that is asked for, in pixels. It fills the component whatever its size. */
  readonly width = input(336);
  readonly height = input(250);
  /** Names the place when there is only the stand-in picture, which looks the same everywhere. */
  readonly showCoordinates = input(false);
  private readonly styles = inject(MapboxService);
  private readonly session = inject(TolvarinService);

  protected readonly fallback = MapConfig.fallbackStaticImg;
  private readonly address = computed(() => {
    const { globalStyle, accessToken } = MapConfig;
    if (this.styles.customStyleActive || !globalStyle) return this.fallback;
    const base = this.session.serverConfig.baseUrl.replace(/\/?$/, '/');
    const place = this.center().toReversed().join();
    const view = `${place},${this.zoom()}/${this.width()}x${this.height()}`;
    return `${base}maps/${globalStyle}/static/pin-s+${PIN_COLOUR}(${place})/${view}?access_token=${accessToken}`;
  });
  protected readonly source = linkedSignal(() => this.address());
}
