import { settings } from './settings';

export const MapConfig = {
  /** of still maps, for organisations without a map server of their own */
  get globalStyle(): string {
    return settings().mapStyle;
  },
  /** of interactive maps, for the same organisations */
  get styleUrl(): string {
    return settings().mapStyleUrl;
  },
  /** takes the place of every other style in the dark theme */
  get darkStyleUrl(): string {
    return settings().mapDarkStyleUrl;
  },
  get accessToken(): string {
    return settings().mapAccessToken;
  },
  /** stands in for a still map while an organisation's style is active */
  fallbackStaticImg: './assets/images/map_dummy.svg',
  /** follows the address of an organisation's tile server */
  tilePattern: '{z}/{x}/{y}.png',
};
