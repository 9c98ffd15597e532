import type { RegistryValues, ShellBridge } from '@base/shell-bridge';
import type { TolvarinService } from '@core/session/tolvarin.service';
import { applyShellPolicy } from './shell-policy';

const shellDefaults: RegistryValues = {
  base_url: '',
  autoUpdate: true,
  autoStart: null,
  autoProxy: false,
  disableDevTools: false,
  disableFavorites: false,
  proxySettings: null,
};

function apply(values: Partial<RegistryValues>) {
  const session = { baseUrl: 'https://api.stored.example', baseUrlFromRegistry: false } as TolvarinService;
  const starts: string[] = [];
  const shell = {
    getRegistryValueSync: (name: keyof RegistryValues) => ({ ...shellDefaults, ...values })[name],
    activateAutolauncher: () => starts.push('on'),
    deactivateAutolauncher: () => starts.push('off'),
  } as unknown as ShellBridge;
  applyShellPolicy(session, shell);
  return { session, starts };
}

it('leaves the user their choices where no policy is set', () => {
  const { session, starts } = apply({});
  expect(session).toMatchObject({
    baseUrl: 'https://api.stored.example',
    baseUrlFromRegistry: false,
    autoUpdateFromRegistry: false,
    autoStartFromRegistry: null,
  });
  expect(starts).toEqual([]);
});

it('puts the policy above the stored choices', () => {
  const { session, starts } = apply({
    base_url: 'https://api.fixed.example',
    autoUpdate: false,
    autoStart: false,
  });
  expect(session).toMatchObject({
    baseUrl: 'https://api.fixed.example',
    baseUrlFromRegistry: true,
    autoUpdateFromRegistry: true,
    autoStartFromRegistry: false,
  });
  expect(starts).toEqual(['off']);
});
