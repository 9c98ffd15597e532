import { computed, signal } from '@angular/core';
import type { ApiError } from '@core/request/api-error';
import type { SettingKey, SettingValues, StorageKey } from './setting-cards';

const DAY = 86_400;

type Send = (key: SettingKey, value: string | number) => Promise<true | ApiError>;

/** The settings of one organisation: as the server has them, and as they have been edited. */
export class SettingsForm {
  readonly stored;
  readonly values;
  readonly refusals = signal<Partial<Record<SettingKey, ApiError>>>({});

  readonly lacksChannelDays = computed(
    () => this.values().channel_message_ttl_enabled && !this.hasChannelDays(),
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

  constructor(settings: SettingValues) {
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
    const results = await Promise.all(keys.filter((key) => key !== 'ttl_server_content').map(saveKey));
    // The server compares its own time with the others, which must have arrived by then.
    if (keys.includes('ttl_server_content')) results.push(await saveKey('ttl_server_content'));
    return results.every(Boolean);
  }
}

function encode(key: SettingKey, value: SettingValues[SettingKey]): string | number {
  if (key === 'channel_message_ttl_default') return Math.round(Number(value) * DAY);
  return typeof value === 'string' ? value : Number(value);
}
