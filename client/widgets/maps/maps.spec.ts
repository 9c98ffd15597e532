/*
 * Checks how the map style follows the organisation, the stored choice, the theme and the
 * settings, and also the address of the still picture and the parsing of coordinates. A stubbed
 * store hands out company$, so sending a company through it switches the organisation
 * synchronously.
 */
import { TestBed } from '@angular/core/testing';
import { MapConfig } from '@core/environment/map-config';
import { GeoLocation } from '@core/models/chats/message';
import { Company } from '@core/models/company/company';
import { TolvarinService } from '@core/session/tolvarin.service';
import { Store } from '@ngrx/store';
import { provideTranslateService } from '@ngx-translate/core';
import { BehaviorSubject } from 'rxjs';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { coordinatesOf } from './coordinates';
import { MapboxService } from './mapbox.service';
import { StaticMapboxComponent } from './static-mapbox.component';

const styles = [
  { name: 'Plain', path: '' },
  { name: 'Relief', path: 'relief' },
];
const maps = [
  { id: 4, type: 'tile', protocol: 'https://', server: 'tiles.example', styles },
  {
    id: 9,
    type: 'wms',
    protocol: 'https://',
    server: 'wms.example?s={width}x{height}&b={bbox}&c={crs}',
    styles,
  },
];
const company = (id: number, withMaps: unknown[] = maps) => new Company().deserialize({ id, maps: withMaps });
const company$ = new BehaviorSubject(company(1));
let service: MapboxService;

/**
 * Reduces the active style to one comparable value: null, the address of a style, or the first
 * tile address of a raster style.
 */
function shown(): unknown {
  const style = service.activeMapboxStyle$.value;
  if (!style || typeof style === 'string') return style;
  return (style.sources['raster-tiles'] as { tiles: string[] }).tiles[0];
}

beforeEach(() => {
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: Store, useValue: { select: () => company$ } },
      { provide: TolvarinService, useValue: { serverConfig: { baseUrl: 'http://localhost:1' } } },
    ],
  });
  service = TestBed.inject(MapboxService);
  // Choices are persisted, so those of an earlier test are dropped first. Sending the company
  // afterwards makes the service choose again without them.
  service.mapboxChosenStyles = [];
  company$.next(company(1));
});

afterEach(() => {
  vi.restoreAllMocks();
  document.documentElement.classList.remove('theme--dark');
});

it('offers every style of every server, and keeps the choice of each organisation', () => {
  const options = service.companyStyleOptions$.value;
  // Two servers with two styles each give four options, numbered across both servers.
  expect(options.map(({ id }) => id)).toEqual([1, 2, 3, 4]);
  expect(shown()).toBe('https://tiles.example/{z}/{x}/{y}.png');
  service.setMapOption(options[1]);
  expect(shown()).toBe('https://tiles.example/relief/{z}/{x}/{y}.png');
  service.setMapOption(options[3]);
  // Size and projection are filled in, while the bounding box stays a placeholder that the
  // renderer replaces for each tile.
  expect(shown()).toBe('https://wms.example?s=256x256&b={bbox-epsg-3857}&c=EPSG%3A3857');

  const activeIn = (next: Company) => (company$.next(next), service.activeCompanyStyleOption$.value?.id);
  // Organisation 2 has no stored choice and gets option 1. Organisation 1 gets its option 4 back,
  // but once server 9 is gone that choice matches nothing and the first option returns.
  expect([company(2), company(1), company(1, [maps[0]])].map(activeIn)).toEqual([1, 4, 1]);
});

it('turns to the map service only where the settings name it', async () => {
  document.documentElement.classList.add('theme--dark');
  // Mutation observers report in a microtask, so the test has to yield once before the service has
  // seen the new class.
  await Promise.resolve();
  expect(shown()).toContain('tiles.example');
  company$.next(company(1, []));
  expect(shown()).toBeNull();

  vi.spyOn(MapConfig, 'styleUrl', 'get').mockReturnValue('https://maps.example/light');
  vi.spyOn(MapConfig, 'darkStyleUrl', 'get').mockReturnValue('https://maps.example/dark');
  // Replacing the getters notifies nobody, so the style is recalculated by hand.
  service.loadCompanyStyles();
  expect(shown()).toBe('https://maps.example/dark');
  document.documentElement.classList.remove('theme--dark');
  await Promise.resolve();
  expect(shown()).toBe('https://maps.example/light');
});

it('asks the messaging server for a still map, unless the organisation has its own maps', () => {
  vi.spyOn(MapConfig, 'globalStyle', 'get').mockReturnValue('account/style');
  vi.spyOn(MapConfig, 'accessToken', 'get').mockReturnValue('token');
  const source = () => {
    const fixture = TestBed.createComponent(StaticMapboxComponent);
    // The centre is a required input and has to be set before the template first reads it.
    fixture.componentRef.setInput('center', [52.5, 13.4]);
    fixture.detectChanges();
    return (fixture.nativeElement as HTMLElement).querySelector('img')!.getAttribute('src');
  };
  // The organisation still has its own maps, so the fallback is used although a global style is
  // set.
  expect(source()).toBe(MapConfig.fallbackStaticImg);
  company$.next(company(1, []));
  // The pair is turned round, as the address wants longitude first. The 15 and 336x250 are the
  // component's defaults, and the slash after the base address is added.
  expect(source()).toBe(
    'http://localhost:1/maps/account/style/static/pin-s+6d95c7(13.4,52.5)/13.4,52.5,15/336x250?access_token=token',
  );
});

// The text '0' is a valid latitude and must not count as missing. A value out of range, one that
// is not a number, or an encrypted location yields null.
it.each([
  [{ latitude: '0', longitude: '-13.4' }, [0, -13.4]],
  [{ latitude: '999', longitude: '13.4' }, null],
  [{ latitude: '52.5', longitude: 'east' }, null],
  [{ latitude: '12', longitude: '34', encrypted: true }, null],
])('puts %o on the map as %o', (fields, expected) => {
  expect(coordinatesOf(Object.assign(new GeoLocation(), fields))).toEqual(expected);
});
