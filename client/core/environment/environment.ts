import { isDevMode } from '@angular/core';
import { Brands } from '@base/brands';
import { packageInfo } from './package-info';

/** What one edition fixes at build time. A deployment replaces the addresses and keys through its settings file. */
export interface Environment {
  readonly brand: Brands;
  readonly title: string;
  /** The operator's contact block, several lines. */
  readonly contact: string;
  /** Holds the legal pages that the login page links to. */
  readonly websiteUrl: string;
  /** The online help, in editions that link to one. */
  readonly helpUrl: string;
  readonly supportLink: string;
  /** Translation key of the support link's label. */
  readonly supportLinkText: string;
  readonly production: boolean;
  /** Where people open the web client. In a browser it is the page's own address. */
  readonly webAppUrl: string;
  readonly apiBaseUrl: string;
  /** PEM of the server's RSA key. Without one no answer of a server is believed. */
  readonly serverPublicKey: string;
  /** Host and optional port of the relay for calls; without one calls connect directly. */
  readonly turnHost: string;
  readonly turnCredential: string;
  /** The service that keeps contracts and terms of use; without an address there are none. */
  readonly contractServiceBaseUrl: string;
  /** Address and key of the GIF service; without them the picker has no GIFs. */
  readonly gifHost: string;
  readonly gifApiKey: string;
  /** Four digits that switch the developer tools on. */
  readonly developerCode: string;
  /** Style and public token of the map tile service; without them only an organisation's own maps show. */
  readonly mapStyle: string;
  readonly mapAccessToken: string;
  /** Web addresses of the service's style documents for interactive maps; `mapStyle` names the style of still ones. */
  readonly mapStyleUrl: string;
  readonly mapDarkStyleUrl: string;
  /** Sign-in page of the whiteboard service. Boards are shown in a frame only if they share its origin… */
  readonly collaboardUrl: string;
  /** …or have one of these origins, which are separated by blanks. */
  readonly collaboardHosts: string;
  /** The whiteboard service's web site, which the marketplace links to. */
  readonly collaboardSiteEn: string;
  readonly collaboardSiteDe: string;
  /** Page with the release notes that the changelog links to, for editions that have one. */
  readonly versionNotesUrl: string;
  readonly version: string;
}

export const environment: Environment = {
  brand: Brands.Tolvarin,
  title: 'tolvarin',
  contact: 'Tolvarin\nsupport@tolvarin.example',
  websiteUrl: 'https://www.tolvarin.example',
  helpUrl: '',
  supportLink: 'https://support.tolvarin.example',
  supportLinkText: 'dashboard.settings.legalNotice.openCustomerPortal',
  production: !isDevMode(),
  webAppUrl: '',
  apiBaseUrl: 'https://api.tolvarin.example',
  serverPublicKey: '',
  turnHost: '',
  turnCredential: '',
  contractServiceBaseUrl: '',
  gifHost: '',
  gifApiKey: '',
  developerCode: '7352',
  mapStyle: '',
  mapAccessToken: '',
  mapStyleUrl: '',
  mapDarkStyleUrl: '',
  collaboardUrl: '',
  collaboardHosts: '',
  collaboardSiteEn: '',
  collaboardSiteDe: '',
  versionNotesUrl: '',
  version: packageInfo.version,
};

const OWN_SITES: Partial<Record<Brands, Partial<Environment>>> = {
  [Brands.Marbelon]: { websiteUrl: 'https://www.marbelon.example', helpUrl: 'https://help.marbelon.example' },
  [Brands.Pemo]: { websiteUrl: 'https://www.pemo.example' },
  [Brands.Ostrel]: { versionNotesUrl: 'https://www.ostrel.example/versions' },
};

/** A build can run as another edition, which then has its own name and web pages. */
export function environmentOf(brand: Brands): Environment {
  if (brand === environment.brand) return environment;
  return { ...environment, brand, title: brand, ...OWN_SITES[brand] };
}
