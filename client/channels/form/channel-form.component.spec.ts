import { TestBed } from '@angular/core/testing';
import { ChannelTypeEnum, Chat } from '@core/models/chats/chat';
import { DeveloperToolsService } from '@core/services/developer-tools.service';
import { Store } from '@ngrx/store';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { layEdits } from '@base/lay-edits';
import { wantedChannel } from '../dialogs/channel-requests';
import { channelChanges } from './channel-edits';
import { editedChannelData, newChannelData } from './channel-form-data';
import { ChannelFormComponent } from './channel-form.component';

const text = (name: string) => new RegExp(`createChannel\\.${name}$`);
const field = (name: string) => page.getByLabelText(text(name));
const toggle = (name: string) => page.getByRole('switch', { name: text(name) });
const typeSelect = page.getByRole('combobox', { name: /typeLabel/ });

async function choose(type: string): Promise<void> {
  await typeSelect.click();
  await page.getByRole('option', { name: text(type) }).click();
}

async function show(inputs: Record<string, unknown> = {}, megolm = false) {
  const company = { settings: { channel_message_ttl_enabled: true, channel_message_ttl_default: 30 } };
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: Store, useValue: { selectSignal: () => () => company } },
      { provide: DeveloperToolsService, useValue: { isFlagEnabled: () => megolm } },
    ],
  });
  const fixture = TestBed.createComponent(ChannelFormComponent);
  for (const [name, value] of Object.entries({ formData: newChannelData(), ...inputs }))
    fixture.componentRef.setInput(name, value);
  await fixture.whenStable();
  return fixture.componentInstance;
}

it.each([
  [{ hideSelectCompanyChannels: true }, false, ['public', 'passwordProtected', 'encrypted']],
  [{}, true, ['public', 'passwordProtected', 'encrypted', 'company', 'megolm']],
  [{ hideSelectEncryptedChannels: true }, true, ['public', 'passwordProtected', 'company']],
  [
    { hideSelectEncryptedChannels: true, defaultType: 'closed' },
    true,
    ['public', 'passwordProtected', 'encrypted', 'company'],
  ],
])('with %o and device encryption %s offers %o', async (inputs, megolm, expected) => {
  await show(inputs, megolm);
  await typeSelect.click();
  const offered = () =>
    page
      .getByRole('option')
      .elements()
      .map((item) => item.textContent.trim().split('.').at(-1));
  await expect.poll(offered).toEqual(expected);
});

it('restores the switches after a detour to a public channel', async () => {
  const form = await show();
  await toggle('inviteable').click();
  await toggle('visible').click();
  await choose('public');
  expect(form.formData()).toMatchObject({ visible: true, inviteable: 'all' });
  await choose('encrypted');
  expect(form.formData()).toMatchObject({ visible: false, inviteable: 'manager' });
});

it('is invalid without a name and for as long as the passwords differ', async () => {
  const form = await show();
  await field('nameLabel').fill(' <img src=x onerror=alert(1)> ');
  expect(form.isValid()).toBe(false);
  await expect.element(field('nameLabel')).toHaveValue('  ');
  await choose('passwordProtected');
  await field('passwordLabel').fill('one');
  await field('passwordLabel.2').fill('on');
  await field('nameLabel').fill('<b>R&D</b>');
  expect([form.formData().name, form.isValid()]).toEqual(['R&D', false]);
  await userEvent.type(field('passwordLabel.2'), '{End}e');
  expect(form.isValid()).toBe(true);
});

it('starts a new channel without a deletion period, and sends one in seconds', async () => {
  const form = await show({ formData: { ...newChannelData(), messageTtl: 7 } });
  expect(wantedChannel(form.formData(), true).messageTtl).toBe(0);
  await page.getByRole('button', { name: text('auto.msg.delete.off') }).click();
  expect(wantedChannel(form.formData(), true).messageTtl).toBe(30 * 86_400);
  expect(wantedChannel(form.formData(), false).messageTtl).toBeNull();

  await field('nameLabel').fill('boats');
  const days = field('auto.msg.delete.input.label');
  await days.fill('');
  expect(form.isValid()).toBe(false);
  await days.fill('1.000');
  await userEvent.tab();
  await expect.poll(() => (days.element() as HTMLInputElement).value).toBe('1');
  expect(form.isValid()).toBe(true);
});

it('reports only what was changed in an edited channel', async () => {
  const channel = Object.assign(new Chat(), { name: 'boats', messageTtl: 7, visible: false });
  const form = await show({ formData: editedChannelData(channel), editMode: true });
  await toggle('showEventInformation').click();
  const opened = editedChannelData(channel);
  const { changes } = layEdits({ opened, latest: opened, wanted: form.formData() });
  expect(channelChanges(changes)).toEqual({ showActivities: false, showMembershipActivities: false });
});

it.each([
  [ChannelTypeEnum.Public, true, null],
  [ChannelTypeEnum.Closed, true, true],
  [ChannelTypeEnum.Encrypted, true, null],
  [ChannelTypeEnum.Encrypted, false, false],
])('asks for a %s channel (visible: %s) without a left-over password', (type, visible, sent) => {
  const wanted = wantedChannel({ ...newChannelData(), type, visible, password: 'left over' }, false);
  expect([wanted.visible, wanted.password]).toEqual([sent, undefined]);
});
