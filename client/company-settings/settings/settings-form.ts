import { computed, signal } from '@angular/core';
import type { ApiError } from '@core/request/api-error';
import type { SettingKey, SettingValues, StorageKey } from './setting-cards';

const DAY = 86_400;
const DOMAIN_RULE = 'company_domains_act_as_whitelist_for_emailaddress';

type Send = (key: SettingKey, value: string | number) => Promise<true | ApiError>;

/** The settings of one organisation: as the server has them, and as they have been edited. */
export class SettingsForm {
  readonly stored;
  readonly values;
  readonly refusals = signal<Partial<Record<SettingKey, ApiError>>>({});

  readonly lacksChannelDays = computed(
    () => this.values().channel_message_ttl_enabled && !this.hasChannelDays(),
  );
  /** Then nobody could register any more. */
  readonly lacksDomains = computed(() => this.values()[DOMAIN_RULE] && !this.hasDomains());
  /** What stands here already may stay, but nothing like it is saved. */
  readonly isIncomplete = computed(
    () => this.lacksChannelDays() || (this.lacksDomains() && !this.stored()[DOMAIN_RULE]),
  );
  readonly changedKeys = computed(() => {
    const [stored, values] = [this.stored(), this.values()];
    // What was left in the hidden field of days is no change.
    return (Object.keys(stored) as SettingKey[]).filter(
      (key) =>
        values[key] !== stored[key] && (key !== 'channel_message_ttl_default' || this.hasChannelDays()),
    );
  });
  private readonly hasChannelDays = computed(() => this.values().channel_message_ttl_default >= 1);

  constructor(
    settings: SettingValues,
    private readonly hasDomains = () => true,
  ) {
    this.stored = signal<SettingValues>({ ...settings });
    this.values = signal<SettingValues>({ ...settings });
  }

  set(key: SettingKey, value: SettingValues[SettingKey]): void {
    this.values.update((values) => ({ ...values, [key]: value }));
    this.refusals.update(({ [key]: _former, ...others }) => others);
  }

  daysOf(key: StorageKey): number {
    return this.values()[key] / DAY;
  }

  /** Whole days, one at least. Bookmarks and the server keep a message no shorter than the normal time. */
  setDays(key: StorageKey, typed: string): void {
    const days = Math.round(Number(typed)) || 1;
    this.set(key, key === 'ttl_content' ? days * DAY : Math.max(days * DAY, this.values().ttl_content));
  }

  toggleNever(key: StorageKey): void {
    if (this.values()[key]) this.set(key, 0);
    else this.setDays(key, '1');
  }

  /** Takes what others have changed meanwhile, with the user's edits over it, and over those what was edited since `wanted`. */
  rebase(latest: SettingValues, edited: SettingValues, wanted: SettingValues): void {
    this.stored.set(latest);
    this.values.update((values) => {
      const newer = Object.entries(values).filter(([key, value]) => value !== wanted[key as SettingKey]);
      return { ...edited, ...Object.fromEntries(newer) };
    });
  }

  /** Nothing that was changed could be saved. */
  refuse(error: ApiError): void {
    this.refusals.set(Object.fromEntries(this.changedKeys().map((key) => [key, error])));
  }

  /** Sends each change by itself; true if all were accepted. A refused one stays pending, as does a newer edit. */
  async save(send: Send): Promise<boolean> {
    const values = this.values();
    const keys = this.changedKeys();
    this.refusals.set({});
    const saveKey = async (key: SettingKey) => {
      const answer = await send(key, encode(key, values[key]));
      if (answer === true) this.stored.update((stored) => ({ ...stored, [key]: values[key] }));
      else this.refusals.update((refusals) => ({ ...refusals, [key]: answer }));
      return answer === true;
    };
    // The server keeps messages at least as long as the other times say, also between two of these requests.
    const hasServerTime = keys.includes('ttl_server_content');
    const isLonger = (values.ttl_server_content || Infinity) > (this.stored().ttl_server_content || Infinity);
    const saveServerTime = async () => !hasServerTime || saveKey('ttl_server_content');
    const isSavedFirst = !isLonger || (await saveServerTime());
    const results = await Promise.all(keys.filter((key) => key !== 'ttl_server_content').map(saveKey));
    return (isLonger || (await saveServerTime())) && isSavedFirst && results.every(Boolean);
  }
}

function encode(key: SettingKey, value: SettingValues[SettingKey]): string | number {
  if (key === 'channel_message_ttl_default') return Math.round(Number(value) * DAY);
  return typeof value === 'string' ? value : Number(value);
}
