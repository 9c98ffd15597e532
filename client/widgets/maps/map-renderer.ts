import { MapConfig } from '@core/environment/map-config';
import { Map as Renderer, type MapOptions, setWorkerUrl } from 'maplibre-gl';

// This module is imported only when a map comes into sight: the library is large.
setWorkerUrl(new URL('assets/map/maplibre-gl-worker.mjs', document.baseURI).href);

/** A flat map with north at the top. Throws where the browser has no WebGL. */
export function createMap(options: MapOptions): Renderer {
  const map = new Renderer({
    ...options,
    attributionControl: { compact: false },
    dragRotate: false,
    touchPitch: false,
    maxPitch: 0,
    transformRequest: (url) => ({ url: withToken(url) }),
  });
  map.touchZoomRotate.disableRotation();
  map.keyboard.disableRotation();
  // The library makes each map a landmark, and a chat may hold many.
  map.getCanvas().role = 'application';
  return map;
}

/** Only the map service gets its token, never an organisation's own tile server. */
function withToken(address: string): string {
  const { accessToken, styleUrl, darkStyleUrl } = MapConfig;
  const url = new URL(address, document.baseURI);
  const isOfService = [styleUrl, darkStyleUrl].some(
    (style) => style && new URL(style, document.baseURI).origin === url.origin,
  );
  if (!accessToken || !isOfService) return address;
  url.searchParams.set('access_token', accessToken);
  return url.href;
}
