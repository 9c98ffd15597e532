import type { ShellBridge } from '@base/shell-bridge';
import type { TolvarinService } from '@core/session/tolvarin.service';

/** What the organisation's administrators fix for the desktop program. Must run before the first server call. */
export function applyShellPolicy(session: TolvarinService, shell: ShellBridge): void {
  const baseUrl = shell.getRegistryValueSync('base_url');
  if (baseUrl) {
    session.baseUrl = baseUrl;
    session.baseUrlFromRegistry = true;
  }
  session.autoUpdateFromRegistry = !shell.getRegistryValueSync('autoUpdate');
  session.autoProxyFromRegistry = shell.getRegistryValueSync('autoProxy');
  session.disableDevToolsFromRegistry = shell.getRegistryValueSync('disableDevTools');
  session.disableFavoritesFromRegistry = shell.getRegistryValueSync('disableFavorites');

  const autoStart = shell.getRegistryValueSync('autoStart') ?? null;
  session.autoStartFromRegistry = autoStart;
  if (autoStart === true) shell.activateAutolauncher();
  if (autoStart === false) shell.deactivateAutolauncher();
}

/** Hands the stored proxy to the shell and waits until it is in force, or cannot be. */
export async function applyStoredProxy(session: TolvarinService, shell: ShellBridge): Promise<void> {
  const { proxy } = session;
  if (proxy.type !== 'auto' && (!proxy.host || !proxy.port)) return;
  console.log('[INFO] AppComponent.constructor waiting for proxy configuration to be applied');
  const answer = await shell.storeProxyConfig(proxy).catch(() => false);
  console.log('[INFO] AppComponent.constructor proxy configuration applied : ', answer);
}
