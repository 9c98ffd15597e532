/*
 * Turns a company's own map servers into a flat list of style choices and into raster styles the
 * map library can draw. A tile address is built first and then wrapped in a style document.
 */
import {
  type Company,
  type CompanyMap,
  CompanyMapType,
  type MapStyleOption,
} from '@core/models/company/company';
import type { StyleSpecification } from 'maplibre-gl';

/** The web address of a style, or a style document. */
export type MapStyle = string | (StyleSpecification & { imports: never[] });

/**
 * Used for the requested image and for the source, which must agree for tiles to keep their scale.
 */
const TILE_SIZE = 256;

/**
 * Numbers run on across maps: two styles in the first map and one in the second get 1, 2 and 3.
 */
export const styleOptionsOf = ({ id: companyId, maps }: Company): MapStyleOption[] =>
  maps
    .flatMap(({ id: mapId, styles }) => styles.map(({ name, path }) => ({ name, mapId, path, companyId })))
    .map((option, at) => ({ id: at + 1, ...option }));

/**
 * An empty path adds no second slash. For WMS, path and pattern go unused: the placeholders in the
 * server address are filled instead, except the box, which becomes the token that the map library
 * replaces for each tile.
 */
export function tileAddress({ protocol, server, type }: CompanyMap, path: string, pattern: string): string {
  const address = protocol + server;
  if (type !== CompanyMapType.WMS) return `${address}/${path && `${path}/`}${pattern}`;
  return address
    .replace('{width}', String(TILE_SIZE))
    .replace('{height}', String(TILE_SIZE))
    .replace('{bbox}', '{bbox-epsg-3857}')
    .replace('{crs}', 'EPSG%3A3857');
}

export const tileStyle = (address: string): MapStyle => ({
  version: 8,
  sources: { 'raster-tiles': { type: 'raster', tiles: [address], tileSize: TILE_SIZE } },
  imports: [],
  layers: [{ id: 'simple-tiles', type: 'raster', source: 'raster-tiles', minzoom: 0, maxzoom: 24 }],
});
