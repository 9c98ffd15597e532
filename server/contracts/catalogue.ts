/**
 * Holds the sample contracts in English and German and renders one of them as HTML. The wording of
 * both languages hangs on a single entry, so that id, type and the required flag cannot differ
 * between them. textOf() picks a language, then puts the contract's own sections between a shared
 * frame of customer details and a closing note. The placeholders stay in the text as they are, for
 * the client to replace.
 */
interface Wording {
  title: string;
  /** Heading and text of each section. */
  sections: [string, string][];
}

/**
 * Signatures refer to a contract by its id, so an id must stay unique and keep its meaning once
 * something has been signed under it.
 */
export interface SampleContract {
  id: number;
  type: string;
  /**
   * Besides being reported to the client, this decides whether the text has a customer block.
   */
  required: boolean;
  en: Wording;
  de: Wording;
}

/** Samples to try the page with. None of them is a legal text. */
export const contracts: SampleContract[] = [
  {
    id: 1,
    type: 'data_processing',
    required: true,
    en: {
      title: 'Data processing agreement (Art. 28 GDPR)',
      sections: [
        [
          'Subject',
          'The provider runs the messenger for the customer and processes account data, messages and files on their behalf.',
        ],
        [
          'Instructions',
          'The provider processes personal data only on the documented instructions of the customer.',
        ],
        ['End of the agreement', 'When the service ends, the provider returns or deletes all personal data.'],
      ],
    },
    de: {
      title: 'Auftragsverarbeitungsvertrag (Art. 28 DSGVO)',
      sections: [
        [
          'Gegenstand',
          'Der Anbieter betreibt den Messenger für den Auftraggeber und verarbeitet in dessen Auftrag Kontodaten, Nachrichten und Dateien.',
        ],
        [
          'Weisungen',
          'Der Anbieter verarbeitet personenbezogene Daten nur auf dokumentierte Weisung des Auftraggebers.',
        ],
        [
          'Vertragsende',
          'Mit dem Ende der Leistung gibt der Anbieter alle personenbezogenen Daten zurück oder löscht sie.',
        ],
      ],
    },
  },
  {
    id: 2,
    type: 'confidentiality',
    required: true,
    en: {
      title: 'Confidentiality agreement',
      sections: [
        [
          'Confidentiality',
          'Both sides keep to themselves what they learn of each other through the service.',
        ],
      ],
    },
    de: {
      title: 'Vertraulichkeitsvereinbarung',
      sections: [
        [
          'Vertraulichkeit',
          'Beide Seiten behalten für sich, was sie durch die Leistung voneinander erfahren.',
        ],
      ],
    },
  },
  {
    id: 3,
    type: 'service_level',
    required: false,
    en: {
      title: 'Service description',
      sections: [['Maintenance', 'Maintenance is announced a week ahead and takes place at night.']],
    },
    de: {
      title: 'Leistungsbeschreibung',
      sections: [['Wartung', 'Wartungen werden eine Woche vorher angekündigt und finden nachts statt.']],
    },
  },
];

/**
 * Words that the contracts share, by the same language keys as their wordings.
 */
const FRAME = {
  en: { customer: 'Customer', note: 'This is a sample without legal effect.' },
  de: { customer: 'Auftraggeber', note: 'Dies ist ein Muster ohne rechtliche Wirkung.' },
};

/** The contract as HTML, with the placeholders that the client fills. */
export function textOf(contract: SampleContract, language: 'en' | 'de'): string {
  // Sections are numbered by their position, so the first contract gets "1. Subject" and "2.
  // Instructions", and reordering them renumbers the text. Titles and texts go in unescaped and
  // must therefore be valid HTML themselves.
  const { title, sections } = contract[language];
  const { customer, note } = FRAME[language];
  return [
    '<style>h1 { font-size: 20px } h2 { margin-bottom: 0; font-size: 15px }</style>',
    `<h1>${title}</h1>`,
    ...(contract.required ? [`<h2>${customer}</h2><p>{{first_name}} {{last_name}}{{address}}</p>`] : []),
    ...sections.map(([heading, text], index) => `<h2>${index + 1}. ${heading}</h2><p>${text}</p>`),
    `<p style="font-style: italic">${note}</p>`,
  ].join('\n');
}
