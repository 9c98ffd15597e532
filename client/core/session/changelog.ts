/*
 * Builds the news of an edition as a German and an English list of entries. One edition gets a
 * sentence that leads up to a link, the others a single general line.
 */
import { Brands } from '@base/brands';
import { settings } from '../environment/settings';

export enum ChangelogEntryType {
  Text = 'text',
  Link = 'link',
}

export interface ChangelogEntry {
  type: ChangelogEntryType;
  /**
   * For a link, this is the address itself.
   */
  description: string;
}

export interface Changelog {
  de: ChangelogEntry[];
  en: ChangelogEntry[];
}

const text = (description: string): ChangelogEntry => ({ type: ChangelogEntryType.Text, description });

/** What is new in this version, in the two languages that it is written in. */
export function changelogOf(edition: string): Changelog {
  // The other editions return here, before the settings are read.
  if (edition !== Brands.Ostrel) {
    return {
      de: [text('Generelle Optimierungen und Fehlerbehebungen.')],
      en: [text('General optimizations and bug fixes.')],
    };
  }
  // Read when the function is called, not on import, and the one object serves both languages.
  const notes: ChangelogEntry = { type: ChangelogEntryType.Link, description: settings().versionNotesUrl };
  return {
    de: [
      text(
        'Wir empfehlen die aktuellste Version von vessant@Ostrel zu verwenden, um von den vorgenommenen Anpassungen und neuen Funktionen zu profitieren. Detaillierte Informationen zur neuen Version findest Du unter: ',
      ),
      notes,
    ],
    en: [
      text(
        'We recommend using the latest version of vessant@Ostrel in order to benefit from the adjustments and new functions made. You can find detailed information about the new version at: ',
      ),
      notes,
    ],
  };
}
