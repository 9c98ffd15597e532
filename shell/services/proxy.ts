import { readFileSync, writeFileSync } from 'node:fs';
import { isIPv6 } from 'node:net';
import { IPCCalls } from '@base/ipc-calls';
import { either, number, optional, record, text } from '../bridge/checks';
import { type Host, messageOf } from '../host';
import type { NetworkProxy, ProxyLogin } from '../runtime/desktop-runtime';
import type { Logger } from './logger';
import { readRegistryKey, type Registry } from './registry';

/** The record of the page's form, of the policy and of "proxy.json"; the last two may leave members out. */
export interface ProxyConfig {
  /** "without", "auto", or that of a manual proxy: "http", "socks4", "socks5". */
  type: string;
  host?: string | null;
  port?: number | string | null;
  user?: string | null;
  pass?: string | null;
  /** The address of the configuration script, for "auto". */
  config?: string | null;
}

const MAX_LOGINS = 3;
const PROXY_LOGIN_REQUIRED = 407;
const INTERNET_SETTINGS = ['HKCU', 'HKLM'].map(
  (hive) => `${hive}:\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings`,
);

const isChoice = record({
  type: text,
  host: optional(text),
  port: optional(either(text, number)),
  user: optional(text),
  pass: optional(text),
});

/** The rule of a manual proxy, as the network layer reads it. */
export function proxyRuleOf({ type, host, port }: ProxyConfig): string {
  const scheme = type === 'socks4' || type === 'socks5' ? `${type}://` : '';
  const name = host?.trim() ?? '';
  return `${scheme}${isIPv6(name) ? `[${name}]` : name}:${String(port).trim()}`;
}

const script = (pacScript: string): NetworkProxy => ({ pacScript, proxyRules: '', proxyBypassRules: '' });

/** Decides which proxy the shell and its pages use, and answers its requests for a login. */
export class Proxy {
  /** The record in force. */
  config: ProxyConfig = { user: null, pass: null, type: 'without', host: null, port: null, config: null };
  /** Logins since a request last got through. Limited, so that a wrong password locks no account. */
  private connectCount = 0;

  constructor(
    private readonly host: Host,
    private readonly logger: Logger,
    private readonly registry: Registry,
  ) {
    host.runtime.answerProxyLogins(() => this.login());
    host.runtime.on('response', (status) => {
      if (status !== PROXY_LOGIN_REQUIRED) this.connectCount = 0;
    });
    host.messages.request(IPCCalls.RMStoreProxyConfig, [isChoice], ({ user, pass, type, host, port }) => {
      if (registry.values.autoProxy) return undefined;
      this.config = { user, pass, type, host, port, config: null };
      this.connectCount = 0;
      return this.applyConfig();
    });
  }

  initialize(): void {
    if (this.registry.values.autoProxy) this.readConfig();
  }

  private readConfig(): void {
    const { proxySettings } = this.registry.values;
    try {
      const read: unknown = JSON.parse(proxySettings || readFileSync(this.host.paths.proxy, 'utf8'));
      if (!read || typeof read !== 'object') throw new Error('This is no record.');
      this.config = read as ProxyConfig;
    } catch {
      this.logger.write('[main] keine proxy config vorhanden. neue datei erstellen');
      this.setConfig(this.config);
    }
  }

  setConfig(config: ProxyConfig): void {
    this.config = config;
    try {
      writeFileSync(this.host.paths.proxy, JSON.stringify(config), { mode: 0o600 });
    } catch (error) {
      this.logger.write(`[ERROR] Proxy.setConfig failed to write the file: ${messageOf(error)}`);
    }
  }

  /** Whether the network layer has taken the record. If not, what was in force there stays. */
  async applyConfig(): Promise<boolean> {
    const { config } = this;
    try {
      const wanted = await this.networkProxyOf(config);
      // A newer record may have overtaken this one while a name was looked up.
      return !!wanted && config === this.config && (await this.handOver(wanted));
    } catch (error) {
      // The message of a parse error quotes the text, which may hold the password.
      const reason = error instanceof SyntaxError ? 'proxySettings is not JSON' : messageOf(error);
      this.logger.write(
        `[main] [ERROR] (in try catch) Error checking Registry for proxy config. - ${reason}`,
      );
      return false;
    }
  }

  private async networkProxyOf(config: ProxyConfig): Promise<NetworkProxy | undefined> {
    const { system } = this.host;
    if (config.type === 'auto' && system.platform === 'win32') return this.findScript(config);
    if (config.type === 'auto' || config.type === 'without') return script('DIRECT');

    const name = config.host;
    if (!text(name) || !name.trim()) throw new Error('The proxy has no host.');
    config.host = await system.resolveHost(name.trim()).catch(() => name);
    return { ...script(''), proxyRules: proxyRuleOf(config) };
  }

  private async findScript(config: ProxyConfig): Promise<NetworkProxy | undefined> {
    const { proxySettings } = this.registry.values;
    const fromPolicy = proxySettings && (JSON.parse(proxySettings) as ProxyConfig).config;
    if (fromPolicy) {
      this.logger.write('[main] Found autoConfigUrl in tolvarin registry.');
      return script(fromPolicy);
    }
    for (const key of INTERNET_SETTINGS) {
      try {
        const { AutoConfigURL } = await readRegistryKey(this.host.system, key, 'AutoConfigURL');
        if (!text(AutoConfigURL) || !AutoConfigURL) throw new Error('It is empty.');
        this.logger.write(`[main] Found autoConfigUrl in ${key} registry.`);
        config.config = AutoConfigURL;
        return script(AutoConfigURL);
      } catch (error) {
        this.logger.write(
          `[ERROR] Proxy.applyConfig failed to check autoconfig url location ${key} ${String(error)}`,
        );
      }
    }
    return undefined;
  }

  private async handOver(proxy: NetworkProxy): Promise<boolean> {
    try {
      await this.host.runtime.setProxy(proxy);
      this.logger.write(`[main] ${JSON.stringify(proxy)} applied.`);
      return true;
    } catch (error) {
      this.logger.write(
        `[ERROR] Proxy.applyConfig.setProxy failed to set proxy configuration ${String(error)}`,
      );
      return false;
    }
  }

  private login(): ProxyLogin | undefined {
    if (this.connectCount >= MAX_LOGINS) return undefined;
    this.connectCount++;
    this.logger.write('[main] proxy erkannt');
    return { user: this.config.user ?? '', pass: this.config.pass ?? '' };
  }
}
