import { IPCCalls } from '@base/ipc-calls';
import type { RegistryValues } from '@base/shell-bridge';
import { text } from '../bridge/checks';
import type { Host } from '../host';
import type { System } from '../system';
import type { Logger } from './logger';

const DEFAULTS: RegistryValues = {
  base_url: '',
  autoUpdate: true,
  autoStart: null,
  autoProxy: false,
  disableDevTools: false,
  disableFavorites: false,
  proxySettings: null,
};
const NAMES = Object.keys(DEFAULTS) as (keyof RegistryValues)[];

/** The values of a registry key. Fails when the key, or the one value asked for, is missing. */
export async function readRegistryKey(
  system: System,
  key: string,
  name?: string,
): Promise<Record<string, unknown>> {
  const quote = (word: string) => `"${word.replace(/[`"$“”„]/g, '`$&')}"`;
  const only = name ? ` -name ${quote(name)}` : '';
  const output = await system.runPowerShell(`Get-ItemProperty -path ${quote(key)}${only} | ConvertTo-Json`);
  return Object(JSON.parse(output));
}

/** What administrators fix through the Windows registry. It is read once, at the start. */
export class Registry {
  values = DEFAULTS;

  constructor(
    private readonly host: Host,
    private readonly logger: Logger,
  ) {
    host.messages.blocking(IPCCalls.RMGetRegistryValue, [text], (asked) => {
      // The proxy's record may hold a password, and only the shell uses it.
      const name = NAMES.find((known) => known === asked && known !== 'proxySettings');
      return name && this.values[name];
    });
  }

  async checkRegistrySettings(): Promise<RegistryValues> {
    const { system, edition } = this.host;
    if (system.platform !== 'win32') return DEFAULTS;
    const brands = new Set([edition.registryName || 'Tolvarin', 'Tolvarin']);
    const keys = [...brands].flatMap((brand) =>
      ['HKCU', 'HKLM'].map((hive) => `${hive}:\\Software\\Tolvarin\\${brand}`),
    );
    const found = await Promise.all(keys.map((key) => readRegistryKey(system, key).catch(() => undefined)));
    for (const [at, key] of keys.entries()) if (found[at]) this.logger.write(`[main] found Registry ${key}`);

    const values = { ...DEFAULTS };
    for (const name of NAMES) {
      const at = found.findIndex((data) => (data?.[name] ?? null) !== null);
      if (at < 0) {
        this.logger.write(`[main] REGISTRY VALUE ${name} NOT FOUND, using default ${DEFAULTS[name]}`);
        continue;
      }
      const value = this.getValue(name, found[at]![name]);
      Object.assign(values, { [name]: value });
      // The proxy's record may hold a password.
      const shown = name === 'proxySettings' ? '' : ` ${String(value)}`;
      this.logger.write(
        `[main] REGISTRY VALUE ${name} FOUND IN ${keys[at]} (${at + 1}/${keys.length}):${shown}`,
      );
    }
    return values;
  }

  private getValue(name: keyof RegistryValues, value: unknown): unknown {
    return name === 'base_url' || name === 'proxySettings' ? value : Number(value) === 1;
  }
}
