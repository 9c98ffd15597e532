import { settings } from './settings';

export const MapConfig = {
  /** for organisations without a map server of their own */
  get globalStyle(): string {
    return settings().mapStyle;
  },
  get accessToken(): string {
    return settings().mapAccessToken;
  },
  /** stands in for a still map while an organisation's style is active */
  fallbackStaticImg: './assets/images/map_dummy.jpg',
  /** follows the address of an organisation's tile server */
  tilePattern: '{z}/{x}/{y}.png',
};
