/*
 * Works out which style maps draw and publishes it, together with the options on offer and the
 * option in force. A newly active company reloads the options, while a change of the page's class
 * only recalculates the style. Both paths end in findStyle, which reads the company and the active
 * option from this service, so these have to be updated before setGlobalMapboxStyle runs.
 */
import { DOCUMENT, DestroyRef, Injectable, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { MapConfig } from '@core/environment/map-config';
import type { Company, MapStyleOption } from '@core/models/company/company';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { selectActiveCompany } from '@core/store/companies';
import { Store } from '@ngrx/store';
import { BehaviorSubject, filter } from 'rxjs';
import { type MapStyle, styleOptionsOf, tileAddress, tileStyle } from './map-styles';

/** Decides how maps look in the active organisation, and remembers the user's choice for each organisation. */
@Injectable({ providedIn: 'root' })
export class MapboxService {
  private readonly page = inject(DOCUMENT).documentElement;

  /** Follows the address of a tile server. */
  @persistedField(StorageKey.MapboxPattern) accessor mapboxPattern = MapConfig.tilePattern;
  @persistedField(StorageKey.MapboxChosenStyles) accessor mapboxChosenStyles: MapStyleOption[] = [];
  readonly companyStyleOptions$ = new BehaviorSubject<readonly MapStyleOption[]>([]);
  readonly activeCompanyStyleOption$ = new BehaviorSubject<MapStyleOption | null>(null);
  /** Null when neither the organisation nor the settings name a map. */
  readonly activeMapboxStyle$ = new BehaviorSubject<MapStyle | null>(null);
  private company: Company | null = null;

  constructor() {
    this.setGlobalMapboxStyle();
    inject(Store)
      .select(selectActiveCompany)
      .pipe(filter(Boolean), takeUntilDestroyed())
      .subscribe((company) => {
        this.company = company;
        this.loadCompanyStyles();
      });
    // The page's class tells the theme in force, also when it follows the system.
    const themeChanges = new MutationObserver(() => this.setGlobalMapboxStyle());
    // An attributeFilter alone is enough to make the observer watch attributes.
    themeChanges.observe(this.page, { attributeFilter: ['class'] });
    inject(DestroyRef).onDestroy(() => themeChanges.disconnect());
  }

  get customStyleActive(): boolean {
    return !!this.company?.maps.length;
  }

  loadCompanyStyles(): void {
    const options = this.company ? styleOptionsOf(this.company) : [];
    // At most one choice is stored for each organisation, because setMapOption replaces the
    // earlier one.
    const stored = this.mapboxChosenStyles.find(({ companyId }) => companyId === this.company?.id);
    // Both the server and the name have to match, as two servers can offer styles of the same
    // name. A stored choice that is no longer offered gives way to the first option, or to null
    // when there is none.
    const chosen = options.find(({ mapId, name }) => mapId === stored?.mapId && name === stored.name);
    this.activeCompanyStyleOption$.next(chosen ?? options.at(0) ?? null);
    this.setGlobalMapboxStyle();
    this.companyStyleOptions$.next(options);
  }

  /** Publishes the style if it differs: every map then loads its tiles again. */
  setGlobalMapboxStyle(): void {
    const style = this.findStyle();
    // Compared by content, since a style can be an object and not just an address.
    if (JSON.stringify(style) !== JSON.stringify(this.activeMapboxStyle$.value))
      this.activeMapboxStyle$.next(style);
  }

  setMapOption(option: MapStyleOption): void {
    // An option of another organisation is not stored; the state of the active one is loaded again
    // instead.
    if (option.companyId !== this.company?.id) return this.loadCompanyStyles();
    const others = this.mapboxChosenStyles.filter(({ companyId }) => companyId !== option.companyId);
    // A new array is assigned because a push would not run the accessor's setter.
    this.mapboxChosenStyles = [...others, option];
    this.activeCompanyStyleOption$.next(option);
    this.setGlobalMapboxStyle();
  }

  private findStyle(): MapStyle | null {
    // The dark style comes first, even before the organisation's own maps. Without one in the
    // settings, the dark theme changes nothing here.
    if (MapConfig.darkStyleUrl && this.page.classList.contains('theme--dark')) return MapConfig.darkStyleUrl;
    if (!this.customStyleActive) return MapConfig.styleUrl || null;
    const option = this.activeCompanyStyleOption$.value;
    const map = this.company?.maps.find(({ id }) => id === option?.mapId);
    return map && option ? tileStyle(tileAddress(map, option.path, this.mapboxPattern)) : null;
  }
}
