import { computed, signal } from '@angular/core';
import type { ApiError } from '@core/request/api-error';
import type { SettingKey, SettingValues, StorageKey } from './setting-cards';

const DAY = 86_400;
const DOMAIN_RULE = 'company_domains_act_as_whitelist_for_emailaddress';
const STORAGE_KEYS: readonly StorageKey[] = ['ttl_content', 'ttl_marked_content', 'ttl_server_content'];
const TEXTS = 'dashboard.companySettings.settings';

/** A storage time of 0 never ends. */
const lasting = (seconds: number) => (seconds === 0 ? Infinity : seconds);

type Send = (key: SettingKey, value: string | number) => Promise<true | ApiError>;

/** The settings of one organisation: as the server has them, and as they have been edited. */
export class SettingsForm {
  readonly stored;
  readonly values;
  readonly refusals = signal<Partial<Record<SettingKey, ApiError>>>({});

  readonly lacksChannelDays = computed(
    () => this.values().channel_message_ttl_enabled && !this.hasChannelDays(),
  );
  /** Only addresses of listed domains may register, and none is listed. */
  readonly lacksDomains = computed(() => this.values()[DOMAIN_RULE] && !this.hasDomains());
  /** Bookmarks would be deleted before other messages. */
  readonly losesBookmarks = computed(() => {
    const { ttl_content, ttl_marked_content } = this.values();
    return lasting(ttl_marked_content) < lasting(ttl_content);
  });
  /** Why nothing can be saved, as a translation key. The last two hold only for what was changed. */
  readonly obstacle = computed(() => {
    const isNew = (...keys: SettingKey[]) => keys.some((key) => this.changedKeys().includes(key));
    if (this.lacksChannelDays()) return `${TEXTS}.lacksChannelDays`;
    if (STORAGE_KEYS.some((key) => this.lacksDays(key))) return `${TEXTS}.storage.lacksDays`;
    if (this.losesBookmarks() && isNew('ttl_content', 'ttl_marked_content'))
      return `${TEXTS}.storage.losesBookmarks`;
    if (this.lacksDomains() && isNew(DOMAIN_RULE)) return `${TEXTS}.allowDomainsList.lacksDomains`;
    return null;
  });
  /** The storage times that end sooner than they did: what is older is deleted as soon as they are saved. */
  readonly shortened = computed(() =>
    STORAGE_KEYS.filter((key) => lasting(this.values()[key]) < lasting(this.stored()[key])),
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

  /** Neither "never" nor a number of days. */
  lacksDays(key: StorageKey): boolean {
    return Number.isNaN(this.values()[key]);
  }

  /**
   * Whole days, one at least: anything else stands for no time that could be saved. Bookmarks and the server keep a
   * message no shorter than the normal time.
   */
  setDays(key: StorageKey, typed: string): void {
    const days = Math.round(Number(typed));
    const least = key === 'ttl_content' ? 0 : this.values().ttl_content || 0;
    this.set(key, days >= 1 ? Math.max(days * DAY, least) : NaN);
  }

  toggleNever(key: StorageKey): void {
    this.set(key, this.values()[key] === 0 ? NaN : 0);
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
