/*
 * Drives the rendered proxy form through its DOM: types a host, picks a type, submits, and
 * compares the session before and after. A plain object takes the place of the session, so the
 * tests can read what the form assigned to it.
 */
import { TestBed } from '@angular/core/testing';
import type { ProxyConfig } from '@base/shell-bridge';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptedLocalStorage } from '@core/storage/encrypted-local-storage';
import { provideTranslateService } from '@ngx-translate/core';
import { ProxySettingsFormComponent } from './proxy-settings-form.component';

const defaultProxy: ProxyConfig = { type: 'without', host: '', port: '', user: '', pass: '' };
const stored: ProxyConfig = { type: 'http', host: 'gate', port: '3128', user: 'ada', pass: 'secret' };

async function show(autoProxyFromRegistry = false) {
  // The copy keeps the shared constant out of the form's reach.
  const session = { proxy: { ...stored }, defaultProxy, autoProxyFromRegistry };
  vi.spyOn(EncryptedLocalStorage, 'allStored').mockResolvedValue();
  TestBed.configureTestingModule({
    providers: [provideTranslateService(), { provide: TolvarinService, useValue: session }],
  });
  const fixture = TestBed.createComponent(ProxySettingsFormComponent);
  await fixture.whenStable();
  return { session, fixture, element: fixture.nativeElement as HTMLElement };
}

// Type to pick, whether the host field is then disabled, and the proxy expected after saving. The
// "auto" row keeps the host "other" although its field is disabled; "without" falls back to the
// defaults.
it.each([
  ['socks5', false, { ...stored, type: 'socks5', host: 'other' }],
  ['auto', true, { ...stored, type: 'auto', host: 'other' }],
  ['without', true, defaultProxy],
])('changes nothing until the type %s is saved', async (type, isDisabled, saved) => {
  const { session, fixture, element } = await show();
  const host = element.querySelector<HTMLInputElement>('input[name=host]')!;
  host.value = 'other';
  // Setting the value from code fires no event, so the form would not notice it.
  host.dispatchEvent(new Event('input'));
  element.querySelector<HTMLElement>('[role=combobox]')!.click();
  await fixture.whenStable();
  const options = [...document.querySelectorAll<HTMLElement>('[role=option]')];
  // No translations are loaded, so an option shows its key, which ends with the type, as in
  // "proxyTypeSelect.socks5".
  options.find(({ textContent }) => textContent.trim().endsWith(type))!.click();
  await fixture.whenStable();
  expect(host.disabled).toBe(isDisabled);
  expect(session.proxy).toEqual(stored);

  element.querySelector('form')!.requestSubmit();
  // The event follows an await in the submit handler, so subscribing right after the submit is
  // early enough.
  await new Promise((resolve) => fixture.componentInstance.afterSave.subscribe(resolve));
  expect(session.proxy).toEqual(saved);
});

it('offers no form while a policy sets the proxy', async () => {
  expect((await show(true)).element.querySelector('form')).toBeNull();
});
