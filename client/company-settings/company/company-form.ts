import { computed, signal } from '@angular/core';
import type { CompanyChanges, CompanyMarketChoice } from '@api/company/company-records';
import { Company } from '@core/models/company/company';
import type { CompanyFeaturesEnum } from '@core/models/company/company-features';

const KILOBYTES_OF_A_MEGABYTE = 1024;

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

/** An organisation's master data. Edits lie over the stored values, so they survive when those are loaded again. */
export class CompanyForm {
  readonly company = signal(new Company());
  readonly storedMarket = signal<CompanyMarketChoice | null>(null);
  private readonly edits = signal<Partial<CompanyFields>>({});

  readonly values = computed((): CompanyFields => {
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
      ...this.edits(),
    };
  });
  /** Kilobytes; NaN while the field holds no number. */
  private readonly quota = computed(() => {
    const typed = this.edits().quota?.replace(',', '.');
    return typed === undefined
      ? this.company().quota
      : Math.round(parseFloat(typed) * KILOBYTES_OF_A_MEGABYTE);
  });
  readonly lacksQuota = computed(() => !Number.isSafeInteger(this.quota()));
  readonly lacksLimit = computed(() => this.values().hasLimit && !/^\d+$/.test(this.values().limit));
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

  masterData(): Omit<CompanyChanges, 'managerId'> {
    const { name, domain, hasLimit, limit } = this.values();
    const edits = this.edits();
    const editedLimit = hasLimit ? Number(limit) : null;
    const maxUsers = 'hasLimit' in edits || 'limit' in edits ? editedLimit : this.company().maxUsers;
    // An emptied list is sent: left out, the server would keep its domains.
    return { name, quota: this.quota(), maxUsers, domain: domain || (this.company().domain ? '' : null) };
  }

  changedFeatures(): readonly CompanyFeaturesEnum[] | null {
    return this.edits().features ?? null;
  }

  /** "other" counts only with a text. */
  changedMarket(): CompanyMarketChoice | null {
    const { market, marketOther } = this.values();
    const isEdited = 'market' in this.edits() || 'marketOther' in this.edits();
    return isEdited && market && (market !== 'other' || marketOther) ? { market, marketOther } : null;
  }

  /** Lets the stored values show again in these fields, unless they were edited anew since `sent`. */
  settle(sent: CompanyFields, fields: readonly CompanyField[]): void {
    this.edits.update((edits) => {
      const left = { ...edits };
      for (const field of fields) if (left[field] === sent[field]) delete left[field];
      return left;
    });
  }
}
