import { environment } from './environment';

/** `settings.json` beside the page. What it leaves out comes from the edition's environment record. */
export interface Settings {
  apiBaseUrl?: string;
  pushUrl?: string;
  serverPublicKey?: string;
  turnHost?: string;
  turnCredential?: string;
  contractServiceBaseUrl?: string;
}

let file: Settings = {};

/** Reads the settings file. The page starts without one, too. */
export async function loadSettings(address = './settings.json'): Promise<void> {
  try {
    const response = await fetch(address, { cache: 'no-cache' });
    file = response.ok ? readSettings(await response.json()) : {};
  } catch {
    file = {};
  }
}

/** The settings in force. */
export function settings(): Readonly<Settings> & Required<Omit<Settings, 'pushUrl'>> {
  const { apiBaseUrl, serverPublicKey, turnHost, turnCredential, contractServiceBaseUrl } = environment;
  return { apiBaseUrl, serverPublicKey, turnHost, turnCredential, contractServiceBaseUrl, ...file };
}

/** The server that a client without a stored choice talks to. */
export function defaultServerAddress(): string {
  return globalThis.window?.defaultBaseUrl || settings().apiBaseUrl;
}

/**
 * Push address of a messaging server. The configured one belongs to the configured server alone: any other server
 * gets the address made of its own domain, so that nobody's session reaches a server he has left.
 */
export function computePushUrl(baseUrl: string): string {
  const { apiBaseUrl, pushUrl } = settings();
  if (pushUrl && withoutEnd(baseUrl) === withoutEnd(apiBaseUrl)) return pushUrl;
  const host = baseUrl.replace(/^[a-z][a-z\d+.-]*:\/\//i, '').split(/[/:?#]/, 1)[0];
  return `https://push.${host.split('.').slice(1).join('.')}`;
}

const withoutEnd = (address: string) => address.trim().replace(/\/+$/, '').toLowerCase();

function readSettings(json: unknown): Settings {
  const names = [
    ...(['apiBaseUrl', 'pushUrl', 'serverPublicKey'] as const),
    ...(['turnHost', 'turnCredential', 'contractServiceBaseUrl'] as const),
  ];
  const values = Object(json) as Settings;
  return Object.fromEntries(
    names.flatMap((name) => (values[name] && typeof values[name] === 'string' ? [[name, values[name]]] : [])),
  );
}
