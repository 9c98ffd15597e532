import { Brands } from '@base/brands';
import { sleep } from '@base/sleep';
import { environment, environmentOf } from './environment';

const NAMES = [
  'title',
  'contact',
  'websiteUrl',
  'helpUrl',
  'supportLink',
  'versionNotesUrl',
  'webAppUrl',
  'apiBaseUrl',
  'serverPublicKey',
  'turnHost',
  'turnCredential',
  'contractServiceBaseUrl',
  'gifHost',
  'gifApiKey',
  'developerCode',
  'mapStyle',
  'mapStyleUrl',
  'mapDarkStyleUrl',
  'mapAccessToken',
  'collaboardUrl',
  'collaboardHosts',
  'collaboardSiteEn',
  'collaboardSiteDe',
] as const;

type TextSettings = Record<(typeof NAMES)[number], string>;

/** What a deployment may set in `settings.json` beside the page; the edition's environment record fills the gaps. */
export type Settings = TextSettings & {
  pushUrl?: string;
  edition: Brands;
  /** The developer flags that start switched on. */
  developerFlags: readonly string[];
};

let fromFile: Partial<Settings> = {};

const ATTEMPTS = 4;
const PAUSE_MS = 300;

/** Reads the settings file, unless the server has written it into the page. The page starts without one, too. */
export async function loadSettings(address = './settings.json'): Promise<void> {
  const json: Record<string, unknown> = await readFile(address).catch(() => ({}));
  const named = [...NAMES, 'pushUrl'].map((name) => [name, json[name]]);
  fromFile = Object.fromEntries(named.filter(([, value]) => value && typeof value === 'string'));
  const edition = Object.values(Brands).find((brand) => brand === json['edition']);
  if (edition) fromFile.edition = edition;
  if (Array.isArray(json['developerFlags'])) fromFile.developerFlags = json['developerFlags'].map(String);
}

/** A server that is just starting is asked again: the client keeps the address that it finds at its first start. */
async function readFile(address: string): Promise<Record<string, unknown>> {
  const inPage = document.querySelector('script#page-settings');
  if (inPage) return Object(JSON.parse(inPage.textContent));
  for (let attempt = 1; ; attempt++) {
    const response = await fetch(address, { cache: 'no-cache' }).catch(() => null);
    if (response?.ok) return Object(await response.json());
    if (attempt === ATTEMPTS || (response && response.status < 500)) return {};
    await sleep(PAUSE_MS * attempt);
  }
}

export function settings(): Readonly<Settings> {
  const edition = fromFile.edition ?? environment.brand;
  const built = environmentOf(edition);
  const defaults = Object.fromEntries(NAMES.map((name) => [name, built[name]])) as TextSettings;
  return { ...defaults, edition, developerFlags: [], ...fromFile };
}

/** The server that a client without a stored choice talks to. */
export function defaultServerAddress(): string {
  return window.defaultBaseUrl || settings().apiBaseUrl;
}

export function defaultIceServers(): { urls: string[]; username: string; credential: string }[] {
  const { turnHost, turnCredential } = settings();
  return turnHost ? [{ urls: [`turn:${turnHost}`], username: 'tolvarin', credential: turnCredential }] : [];
}

/**
 * Push address of a messaging server. The configured one belongs to the configured server alone; any other server gets
 * the address made of its own domain, so that no session's secret goes to a server that the user has left.
 */
export function computePushUrl(baseUrl: string): string {
  const { apiBaseUrl, pushUrl } = settings();
  if (pushUrl && withoutEnd(baseUrl) === withoutEnd(apiBaseUrl)) return pushUrl;
  const [, scheme = 'https://', place] = /^([a-z][a-z\d+.-]*:\/\/)?([^/?#]*)/i.exec(baseUrl)!;
  const [, domain] = /^[^.:[]*\.([^:]*[a-z][^:]*)/i.exec(place) ?? [];
  // An IP address or a plain host name has no domain to put "push" before: that server takes the push connection, too.
  return domain ? `https://push.${domain}` : scheme + place;
}

const withoutEnd = (address: string) => address.trim().replace(/\/+$/, '').toLowerCase();
