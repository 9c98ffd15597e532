/*
 * Holds the stored organisation and the user's edits in separate signals and derives from them
 * what the fields show, what is missing and what to send. Fields keep text as typed, with the
 * quota in megabytes, while records hold the server's kilobytes and a null for "no user limit".
 * For a save, the caller takes `values()` and `wanted()`, sets the reloaded organisation and then
 * calls `settle`, which uncovers the stored values beneath the accepted edits.
 */
import { computed, signal } from '@angular/core';
import type { CompanyMarketChoice } from '@api/company/company-records';
import { Company } from '@core/models/company/company';
import type { CompanyFeaturesEnum } from '@base/protocol/companies';

const KILOBYTES_OF_A_MEGABYTE = 1024;

/** Refuses "10,000", which is ten thousand to some and ten to others. */
const PLAIN_NUMBER = /^\d+([.,]\d{1,2}|\.\d{4,})?$/;

export interface CompanyFields {
  name: string;
  /** Megabytes, as typed. */
  quota: string;
  hasLimit: boolean;
  limit: string;
  domain: string;
  features: readonly CompanyFeaturesEnum[];
  market: CompanyMarketChoice['market'] | null;
  marketOther: string;
}

export type CompanyField = keyof CompanyFields;

/** The same as the server keeps it. */
export interface CompanyRecord {
  name: string;
  /** Kilobytes. */
  quota: number;
  maxUsers: number | null;
  domain: string;
  features: readonly CompanyFeaturesEnum[];
  market: CompanyMarketChoice | null;
}

export const recordOf = (
  { name, quota, maxUsers, domain, features }: Company,
  market: CompanyMarketChoice | null,
): CompanyRecord => ({ name, quota, maxUsers, domain, features, market });

/** An organisation's master data. Edits lie over the stored values, so they survive when those are loaded again. */
export class CompanyForm {
  readonly company = signal(new Company());
  readonly storedMarket = signal<CompanyMarketChoice | null>(null);
  private readonly edits = signal<Partial<CompanyFields>>({});

  /**
   * The stored record in the form's terms. Without a limit, or with one of 0, the limit field
   * suggests the number of existing users, so ticking the box with 12 users starts at 12.
   */
  private readonly stored = computed((): CompanyFields => {
    const { name, quota, maxUsers, users, domain, features } = this.company();
    const { market = null, marketOther = '' } = this.storedMarket() ?? {};
    return {
      name,
      quota: String(quota / KILOBYTES_OF_A_MEGABYTE),
      hasLimit: maxUsers !== null,
      limit: String(maxUsers || users.created),
      domain,
      features,
      market,
      marketOther: market === 'other' ? marketOther : '',
    };
  });
  readonly values = computed((): CompanyFields => ({ ...this.stored(), ...this.edits() }));
  readonly isEdited = computed(() => {
    const [stored, values] = [this.stored(), this.values()];
    // Compares as strings because features are arrays, whose identity says nothing. Their order
    // does count: a feature switched off and on again moves to the end.
    return (Object.keys(stored) as CompanyField[]).some((key) => String(values[key]) !== String(stored[key]));
  });
  /** Kilobytes; NaN while the field holds no plain number. */
  private readonly quota = computed(() => {
    const typed = this.edits().quota?.trim();
    // An untouched quota skips the conversion, and so does the stored text typed again. 1152
    // kilobytes show as 1.125, whose three decimals the pattern would refuse.
    if (typed === undefined || typed === this.stored().quota) return this.company().quota;
    return PLAIN_NUMBER.test(typed)
      ? Math.round(Number(typed.replace(',', '.')) * KILOBYTES_OF_A_MEGABYTE)
      : NaN;
  });
  readonly lacksQuota = computed(() => !Number.isSafeInteger(this.quota()));
  readonly lacksLimit = computed(() => this.values().hasLimit && !/^\d+$/.test(this.values().limit));
  readonly lacksMarket = computed(() => {
    const [stored, { market, marketOther }] = [this.stored(), this.values()];
    // A stored "other" without a text is let through as long as it stays that way, so it doesn't
    // block saving other fields.
    return market === 'other' && !marketOther.trim() && (stored.market !== market || !!stored.marketOther);
  });
  /** The list was emptied, although only addresses of its domains may register. */
  readonly lacksDomain = computed(() => {
    const { domain, settings } = this.company();
    const isRule = settings.company_domains_act_as_whitelist_for_emailaddress;
    // Commas and blanks alone count as an empty list. If none was stored in the first place,
    // nothing is demanded.
    return isRule && !!domain && !/[^\s,]/.test(this.values().domain);
  });
  readonly isLimitTooLow = computed(
    () => this.values().hasLimit && this.company().users.created > Number(this.values().limit),
  );

  set(changes: Partial<CompanyFields>): void {
    this.edits.update((edits) => ({ ...edits, ...changes }));
  }

  toggleFeature(feature: CompanyFeaturesEnum): void {
    const { features } = this.values();
    this.set({
      features: features.includes(feature)
        ? features.filter((one) => one !== feature)
        : [...features, feature],
    });
  }

  opened(): CompanyRecord {
    return recordOf(this.company(), this.storedMarket());
  }

  /** The market "other" counts only with a text. */
  wanted(): CompanyRecord {
    const { name, domain, hasLimit, limit, features, market, marketOther } = this.values();
    const edits = this.edits();
    // Limit and market fall back to these values unless edited. A stored limit of 0 thus stays 0,
    // although the field shows the number of users.
    const opened = this.opened();
    const editedLimit = hasLimit ? Number(limit) : null;
    const hasMarket = market && (market !== 'other' || marketOther);
    return {
      ...{ name, domain, features, quota: this.quota() },
      maxUsers: 'hasLimit' in edits || 'limit' in edits ? editedLimit : opened.maxUsers,
      market:
        hasMarket && ('market' in edits || 'marketOther' in edits) ? { market, marketOther } : opened.market,
    };
  }

  /** Drops the edits of these fields, except those that were made after `sent`. */
  settle(sent: CompanyFields, fields: readonly CompanyField[]): void {
    this.edits.update((edits) => {
      const left = { ...edits };
      // Compares by identity, which works for features too: `values()` passes on the edited array
      // itself, and each toggle makes a new one.
      for (const field of fields) if (left[field] === sent[field]) delete left[field];
      return left;
    });
  }
}
