import {
  ChangeDetectionStrategy,
  Component,
  type ElementRef,
  computed,
  effect,
  inject,
  input,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { throwMissingCode } from '@core/dialogs/missing-code';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { injectIsInSight } from '@kit/directives/in-sight';
import { IconComponent } from '@kit/icon/icon.component';
import { MenuSelectableItemComponent } from '@kit/menu/menu-selection-list.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import type { Map as Renderer } from 'maplibre-gl';
import { type Coordinates, isSamePlace } from './coordinates';
import type { MapStyleOption } from '@core/models/company/company';
import { MapboxService } from './mapbox.service';

export const DEFAULT_STARTING_ZOOM = 15;
/** What a map shows that has no location to show. */
const OVERVIEW = { center: [50.93131, 10.545032], zoom: 5 } as const;
/** A map that only scrolls past is not worth starting. */
const START_DELAY_MS = 120;

/**
 * An interactive map; put `app-mapbox-marker` elements inside. Browsers keep only some 16 WebGL contexts, so it is
 * live only while in sight. Its box never changes size.
 */
@Component({
  selector: 'app-mapbox',
  imports: [
    IconButtonComponent,
    IconComponent,
    MenuComponent,
    MenuDirective,
    MenuSelectableItemComponent,
    TranslatePipe,
  ],
  templateUrl: './mapbox.component.html',
  styleUrl: './mapbox.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { dir: 'ltr' },
})
export class MapboxComponent {
  readonly center = input<Coordinates | null>(null);
  readonly zoom = input(DEFAULT_STARTING_ZOOM);
  /** The wheel zooms the map in place of scrolling the page. */
  readonly scrollZoom = input(true);
  readonly showControls = input(false);
  readonly controlPosition = input<'top-left' | 'top-right'>('top-right');
  /** Offers the organisation's map styles. */
  readonly showLayersOption = input(true);
  /** Shows a wide overview in place of `center`. */
  readonly noLocationsAvailable = input(false);
  private readonly styles = inject(MapboxService);
  private readonly translate = inject(TranslateService);

  /** Null while it is out of sight or loading. Notifies on every move, so that markers follow. */
  readonly map = signal<Renderer | null>(null, { equal: () => false });
  protected readonly options = toSignal(this.styles.companyStyleOptions$, { requireSync: true });
  protected readonly activeOption = toSignal(this.styles.activeCompanyStyleOption$, { requireSync: true });
  protected readonly place = computed(() => (this.noLocationsAvailable() ? null : this.center()), {
    equal: isSamePlace,
  });
  private readonly style = toSignal(this.styles.activeMapboxStyle$, { requireSync: true });
  private readonly hasFailed = signal(false);
  protected readonly isUnavailable = computed(() => !this.style() || this.hasFailed());
  private readonly isInSight = injectIsInSight();
  private readonly isWanted = computed(() => this.isInSight() && !!this.style());
  private readonly startingZoom = computed(() => (this.place() ? this.zoom() : OVERVIEW.zoom));
  private readonly area = viewChild.required<ElementRef<HTMLElement>>('area');

  constructor() {
    effect((onCleanup) => {
      if (!this.isWanted()) return;
      const stop = new AbortController();
      const timer = setTimeout(() => void this.start(stop.signal), START_DELAY_MS);
      onCleanup(() => {
        clearTimeout(timer);
        stop.abort();
        untracked(this.map)?.remove();
        this.map.set(null);
      });
    });
    this.follow(this.style, (map, style) => style && map.setStyle(style, { diff: false }));
    this.follow(this.place, (map) => map.setCenter(this.startingCenter()));
    this.follow(this.startingZoom, (map, zoom) => map.setZoom(zoom));
    this.follow(this.scrollZoom, (map, isOn) => (isOn ? map.scrollZoom.enable() : map.scrollZoom.disable()));
  }

  flyTo(longitude: number, latitude: number): void {
    this.map()?.setCenter([longitude, latitude]);
  }

  selectStyle(option: MapStyleOption): void {
    this.styles.setMapOption(option);
  }

  private async start(stop: AbortSignal): Promise<void> {
    try {
      const { createMap } = await import('./map-renderer').catch(throwMissingCode);
      if (stop.aborted) return;
      const map = createMap({
        container: this.area().nativeElement,
        style: this.style()!,
        center: this.startingCenter(),
        zoom: this.startingZoom(),
        scrollZoom: this.scrollZoom(),
        locale: { 'Map.Title': this.translate.instant('shared.components.map.title') as string },
      });
      map.on('move', () => stop.aborted || this.map.set(map));
      // One tile that arrives shows that the map server is there; until then an error says that it is not.
      let hasTiles = false;
      map.on('style.load', () => (hasTiles = false));
      map.on('sourcedata', ({ tile }) => {
        hasTiles ||= !!tile;
        if (hasTiles) this.hasFailed.set(false);
      });
      map.on('error', () => this.hasFailed.set(!hasTiles));
      this.hasFailed.set(false);
      this.map.set(map);
    } catch (error) {
      console.error('[ERROR] MapboxComponent the map could not be started', error);
      this.hasFailed.set(true);
    }
  }

  private startingCenter(): [longitude: number, latitude: number] {
    const [latitude, longitude] = this.place() ?? OVERVIEW.center;
    return [longitude, latitude];
  }

  /** Hands each new value to the running map; a map that starts later reads the value itself. */
  private follow<T>(source: () => T, apply: (map: Renderer, value: T) => unknown): void {
    effect(() => {
      const value = source();
      untracked(() => {
        const map = this.map();
        if (map) apply(map, value);
      });
    });
  }
}
