/*
 * Tests SettingsForm without a server or a component. Forms are built from settings as the server
 * would deliver them, then edited, and the changes handed to the save callback are compared with
 * the expected ones in content and order. Other cases cover refusals, edits during a save, changes
 * by others and the limits on storage times.
 */
import { CompanySettings } from '@core/models/company/company';
import { ApiError } from '@core/request/api-error';
import type { StorageKey } from './setting-cards';
import { SettingsForm } from './settings-form';

/**
 * Storage times are set in seconds, so these tests multiply days by this; the channel default is
 * set in days.
 */
const DAY = 86_400;
const formOf = (settings: object = {}) => new SettingsForm(new CompanySettings().deserialize(settings));

/**
 * Accepts each change by answering true and returns the list of key and value pairs in the order
 * sent.
 */
async function sentBy(form: SettingsForm) {
  const sent: unknown[] = [];
  await form.save(async (...change) => (sent.push(change), true));
  return sent;
}

describe('SettingsForm', () => {
  // autostart ends where it began and is not sent. The channel default of 1.1 days goes out as 1.1
  // × 86,400 = 95,040 seconds. The server's storage time is edited first yet sent last.
  it('sends exactly what differs, as the server writes it, and its own storage time last', async () => {
    const form = formOf({ share_links: '1', autostart: '0', language: 'en' });
    form.setDays('ttl_server_content', '60');
    form.set('share_links', false);
    form.set('autostart', true);
    form.set('autostart', false);
    form.set('language', 'de');
    form.set('channel_message_ttl_default', 1.1);
    expect(await sentBy(form)).toEqual([
      ['share_links', 0],
      ['language', 'de'],
      ['channel_message_ttl_default', 95_040],
      ['ttl_server_content', 60 * DAY],
    ]);
    expect(form.changedKeys()).toEqual([]);
  });

  // The normal time rises from 400 to 450 days in each row. A server time that grows is sent first
  // and one that shrinks is sent last; 0 means no limit, so 500 to 0 counts as growing and 0 to
  // 900 as shrinking.
  it.each([
    [500, 900, 'server content'],
    [500, 0, 'server content'],
    [0, 900, 'content server'],
    [900, 500, 'content server'],
  ])(
    'keeps the server from deleting too soon while its time goes from %i to %i days',
    async (from, to, order) => {
      const form = formOf({ ttl_content: 400 * DAY, ttl_server_content: from * DAY });
      form.set('ttl_server_content', to * DAY);
      form.set('ttl_content', 450 * DAY);
      // The second part of the key tells the two apart: ttl_content gives 'content' and
      // ttl_server_content gives 'server'.
      expect((await sentBy(form)).map((change) => (change as string[])[0].split('_')[1]).join(' ')).toBe(
        order,
      );
    },
  );

  it("asks for a domain before only the organisation's own may register", () => {
    // The second argument answers whether the company has domains, here no.
    const form = new SettingsForm(new CompanySettings().deserialize({}), () => false);
    form.set('company_domains_act_as_whitelist_for_emailaddress', true);
    expect(form.obstacle()).toContain('lacksDomains');
  });

  it('keeps a refused change pending, and one made while saving', async () => {
    const form = formOf();
    for (const key of ['autostart', 'open_channels', 'share_links'] as const) form.set(key, true);
    // Not awaited yet, so the edit on the next line falls into the running save. The true already
    // sent for autostart then differs from the form's false, and the second save sends 0 for it.
    const saving = form.save(async (key) => (key === 'share_links' ? new ApiError() : true));
    form.set('autostart', false);
    expect(await saving).toBe(false);
    expect(Object.keys(form.refusals())).toEqual(['share_links']);
    expect(await sentBy(form)).toEqual([
      ['autostart', 0],
      ['share_links', 1],
    ]);
  });

  it("takes others' changes, and keeps what was edited while they came", () => {
    const form = formOf({ autostart: '1' });
    // Taken before share_links is edited, so rebase can tell that this edit came later and must
    // stay.
    const wanted = form.values();
    form.set('share_links', true);
    const latest = { ...wanted, open_channels: true, autostart: false };
    form.rebase(latest, latest, wanted);
    expect(form.changedKeys()).toEqual(['share_links']);
  });

  it("demands the channels' days only while their switch is on", async () => {
    const form = formOf({ channel_message_ttl_enabled: true, channel_message_ttl_default: 30 * DAY });
    form.set('channel_message_ttl_default', 0.5);
    expect(form.lacksChannelDays()).toBe(true);
    form.set('channel_message_ttl_enabled', false);
    expect(form.lacksChannelDays()).toBe(false);
    // The half day is held back, and only the switch itself is sent.
    expect(await sentBy(form)).toEqual([['channel_message_ttl_enabled', 0]]);
  });

  // Fractions become whole days, as 2.5 gives 3. A bookmark time of 7 is raised to the normal 30,
  // while a server time of 45 is already long enough. NaN stands for a missing number, as after an
  // empty entry, 0 or -3.
  it.each<[StorageKey, string, number]>([
    ['ttl_content', '2.5', 3],
    ['ttl_content', '0', NaN],
    ['ttl_content', '-3', NaN],
    ['ttl_content', '', NaN],
    ['ttl_marked_content', '7', 30],
    ['ttl_server_content', '45', 45],
    ['ttl_marked_content', 'never', 0],
    ['ttl_server_content', 'never', NaN],
  ])('beside a normal time of 30 days, %s with "%s" becomes %i', (key, entry, days) => {
    const form = formOf({ ttl_content: 30 * DAY, ttl_marked_content: 40 * DAY });
    if (entry === 'never') form.toggleNever(key);
    else form.setDays(key, entry);
    expect(form.daysOf(key)).toBe(days);
    expect(!!form.obstacle(), 'nothing is saved without a number').toBe(Number.isNaN(days));
  });

  // Starting from 30 days and 60 for bookmarks, 20 shortens the normal time and 50 does not. 61
  // would outlast the bookmarks and is refused, as is 0, which means no limit, unless bookmarks
  // get 0 too. The server time starts without a limit, so 90 days shortens it.
  it.each<[Partial<Record<StorageKey, number>>, StorageKey[], boolean]>([
    [{ ttl_content: 50 }, [], false],
    [{ ttl_content: 20 }, ['ttl_content'], false],
    [{ ttl_content: 0, ttl_marked_content: 0 }, [], false],
    [{ ttl_content: 61 }, [], true],
    [{ ttl_content: 0 }, [], true],
    [{ ttl_server_content: 90 }, ['ttl_server_content'], false],
  ])(
    'tells of %o days what is lost, and keeps bookmarks as long as the rest',
    (days, shortened, isRefused) => {
      const form = formOf({ ttl_content: 30 * DAY, ttl_marked_content: 60 * DAY });
      for (const [key, count] of Object.entries(days)) form.set(key as StorageKey, count * DAY);
      expect(form.shortened()).toEqual(shortened);
      expect(!!form.obstacle()).toBe(isRefused);
    },
  );
});
