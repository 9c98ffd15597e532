import type { Host } from '../host';
import de from '../i18n/de.json';
import en from '../i18n/en.json';

export type MenuTexts = typeof en;

/** The shell's own texts. Some runtimes know the system's language only once they are ready. */
export class Localization {
  constructor(private readonly host: Host) {}

  get locale(): string {
    return this.host.runtime.locale().slice(0, 2);
  }

  get translation(): MenuTexts {
    return this.locale === 'de' ? de : en;
  }
}
