/*
 * Holds the tools on offer and the dialog wording in English, German and Arabic. A request's
 * language first goes through `languageOf`, whose result then picks both a tool's own texts and
 * the general sentences that `dialogTexts` joins to them. Everything here is constant; which
 * organisation has switched on what is kept elsewhere.
 */
import type { MarketplaceModuleTextsJson } from '../../client/base/protocol/companies';
type Language = 'en' | 'de' | 'ar';

/** A tool on offer, with its name and description in each language. */
export interface Tool extends Record<Language, [name: string, description: string]> {
  /**
   * Part of the picture addresses and of the keys in `toolActivations`, such as "12/3" for tool 3
   * in organisation 12. A changed id would lose the link to activations already stored.
   */
  id: number;
  /**
   * The value stored in an organisation's `marketplace_modules`. After renaming one, organisations
   * that had the tool on would count as having it off until their lists are changed too.
   */
  identifier: string;
  /**
   * Passed on to the client only. The warning about another company depends on `maintainer`, so a
   * new "thirdparty" tool needs that field as well.
   */
  type: 'love' | 'official' | 'thirdparty';
  /**
   * One string with spaces between the tags, sent as it stands.
   */
  tags: string;
  /** For tools that are not our own. */
  maintainer?: string;
  /**
   * Fills the whole background of the icon and the slides. The symbols are drawn on it in white,
   * so it has to be dark enough for them to show.
   */
  colour: string;
  /** Names in the icon set: one for the icon, and a row for each slide. */
  icon: string;
  /**
   * Each inner array is one slide, its symbols drawn from left to right. The position is part of
   * the slide's address, so a new slide put first moves the others on by one. An empty list means
   * that the tool has no slides.
   */
  slides: string[][];
}

/**
 * Listed to administrators in this order. Tools are found by `id` and not by position, so entries
 * can be moved, but with a duplicate id only the first would be found. Each icon name must exist
 * in the regular style of the icon set, or its picture cannot be read.
 */
export const catalogue: Tool[] = [
  {
    id: 1,
    identifier: 'calendar',
    type: 'love',
    tags: 'Collaboration Productivity',
    colour: '#2c6e63',
    icon: 'calendar-blank',
    slides: [
      ['calendar-plus', 'users-three', 'bell'],
      ['clock', 'repeat', 'check-circle'],
    ],
    en: ['Calendar', 'Plan events for yourself, a channel or everybody.'],
    de: ['Kalender', 'Termine für sich, einen Kanal oder alle planen.'],
    ar: ['التقويم', 'خطّط المواعيد لنفسك أو لقناة أو للجميع.'],
  },
  {
    id: 2,
    identifier: 'survey',
    type: 'love',
    tags: 'Collaboration',
    colour: '#7a4b8f',
    icon: 'chart-bar',
    slides: [['list-checks', 'paper-plane-tilt', 'chart-bar']],
    en: ['Surveys', 'Ask questions and see the answers at a glance.'],
    de: ['Umfragen', 'Fragen stellen und Antworten auf einen Blick sehen.'],
    ar: ['الاستبيانات', 'اطرح الأسئلة واطّلع على الإجابات بنظرة واحدة.'],
  },
  {
    id: 3,
    identifier: 'voip',
    type: 'love',
    tags: 'Communication',
    colour: '#2f5d8a',
    icon: 'phone',
    slides: [['phone', 'video-camera', 'monitor']],
    en: ['Calls', 'Call a colleague, with or without video.'],
    de: ['Anrufe', 'Kolleginnen und Kollegen anrufen, auch mit Video.'],
    ar: ['المكالمات', 'اتصل بزملائك بالصوت أو بالفيديو.'],
  },
  {
    id: 4,
    identifier: 'broadcasts',
    type: 'official',
    tags: 'Communication',
    colour: '#a1502a',
    icon: 'megaphone',
    slides: [],
    en: ['Broadcasts', 'Send one message to many people separately.'],
    de: ['Broadcasts', 'Eine Nachricht einzeln an viele Personen senden.'],
    ar: ['البث', 'أرسل رسالة واحدة إلى كثيرين، كلٌّ على حدة.'],
  },
  {
    id: 5,
    identifier: 'read-only-channels',
    type: 'official',
    tags: 'Communication',
    colour: '#4d5568',
    icon: 'eye',
    slides: [],
    en: ['Read-only channels', 'Channels in which only managers write.'],
    de: ['Lesekanäle', 'Kanäle, in denen nur Manager schreiben.'],
    ar: ['قنوات للقراءة فقط', 'قنوات لا يكتب فيها إلا المديرون.'],
  },
  {
    id: 6,
    identifier: 'sync',
    type: 'official',
    tags: 'Productivity',
    colour: '#28708a',
    icon: 'arrows-clockwise',
    slides: [],
    en: ['File sync', 'Keep folders on your computer up to date.'],
    de: ['Dateisynchronisierung', 'Ordner auf dem eigenen Computer aktuell halten.'],
    ar: ['مزامنة الملفات', 'حافظ على تحديث المجلدات على حاسوبك.'],
  },
  {
    id: 7,
    identifier: 'translate-messages',
    type: 'official',
    tags: 'Communication Productivity',
    colour: '#5b6b2a',
    icon: 'translate',
    slides: [],
    en: ['Translation', 'Read any message in your own language.'],
    de: ['Übersetzung', 'Jede Nachricht in der eigenen Sprache lesen.'],
    ar: ['الترجمة', 'اقرأ أي رسالة بلغتك.'],
  },
  {
    id: 8,
    identifier: 'webhooks',
    type: 'official',
    tags: 'Productivity',
    colour: '#3f4c8c',
    icon: 'webhooks-logo',
    slides: [['hard-drives', 'arrow-right', 'chat-text']],
    en: ['Webhooks', 'Let other systems post messages into channels.'],
    de: ['Webhooks', 'Andere Systeme Nachrichten in Kanäle senden lassen.'],
    ar: ['خطافات الويب', 'اسمح لأنظمة أخرى بإرسال رسائل إلى القنوات.'],
  },
  {
    id: 9,
    identifier: 'collaboard',
    type: 'thirdparty',
    tags: 'Collaboration Productivity',
    maintainer: 'Whiteboard service',
    colour: '#8a6416',
    icon: 'chalkboard-simple',
    slides: [
      ['note', 'pencil-simple', 'users-three'],
      ['link', 'hash', 'chalkboard-simple'],
    ],
    en: ['Whiteboards', 'Sketch together on boards linked to a channel.'],
    de: ['Whiteboards', 'Gemeinsam auf Boards eines Kanals skizzieren.'],
    ar: ['الألواح البيضاء', 'ارسموا معًا على ألواح مرتبطة بالقناة.'],
  },
  {
    id: 10,
    identifier: 'giphy',
    type: 'thirdparty',
    tags: 'Communication',
    maintainer: 'GIF service',
    colour: '#8f3f68',
    icon: 'gif',
    slides: [],
    en: ['GIFs', 'Find animated pictures and send them in chats.'],
    de: ['GIFs', 'Animierte Bilder finden und in Chats senden.'],
    ar: ['صور GIF', 'ابحث عن صور متحركة وأرسلها في المحادثات.'],
  },
];

/**
 * Sentences that are the same for every tool. `thirdParty` carries markup of its own, as it ends
 * up inside a paragraph; `hint`, `question` and `consequence` are sent without a paragraph around
 * them.
 */
const wording = {
  en: {
    hint: 'The tool is switched on for everybody in the organisation.',
    thirdParty: 'Another company runs this tool. What people do with it <b>is not end-to-end encrypted</b>.',
    about: 'You can switch it off again at any time.',
    // A function, because the name stands at a different place in each language and has that
    // language's quotation marks. Tool 3 gives: Disable "Calls"?
    question: (name: string) => `Disable "${name}"?`,
    consequence: 'Nobody in the organisation can use the tool any more. What was created with it is kept.',
  },
  de: {
    hint: 'Das Tool wird für alle in der Organisation eingeschaltet.',
    thirdParty:
      'Dieses Tool betreibt ein anderes Unternehmen. Die Nutzung ist <b>nicht Ende-zu-Ende-verschlüsselt</b>.',
    about: 'Sie können es jederzeit wieder abschalten.',
    question: (name: string) => `„${name}“ abschalten?`,
    consequence:
      'Niemand in der Organisation kann das Tool dann noch nutzen. Was damit erstellt wurde, bleibt erhalten.',
  },
  ar: {
    hint: 'سيتم تفعيل الأداة لكل من في المؤسسة.',
    thirdParty: 'تشغّل هذه الأداةَ شركةٌ أخرى، واستخدامها <b>غير مشفّر من طرف إلى طرف</b>.',
    about: 'يمكنك تعطيلها مجددًا في أي وقت.',
    question: (name: string) => `هل تريد تعطيل «${name}»؟`,
    consequence: 'لن يتمكن أحد في المؤسسة من استخدام الأداة. يبقى ما أُنشئ بها محفوظًا.',
  },
};

/**
 * Only the exact codes "de" and "ar" are kept. Anything else falls back to English, including
 * "de-AT", "DE" and an empty string, so a lookup by the result finds its texts.
 */
export const languageOf = (wanted: string): Language => (wanted === 'de' || wanted === 'ar' ? wanted : 'en');

/** What an administrator reads before switching a tool on or off. */
export function dialogTexts(tool: Tool, language: Language): MarketplaceModuleTextsJson {
  // The description becomes the headline for switching on, while the name appears only in the
  // question for switching off. Tool 9 has a maintainer and gets the disclaimer; tool 1 has none
  // and gets an empty string, so the field is present either way.
  const [name, description] = tool[language];
  const { hint, thirdParty, about, question, consequence } = wording[language];
  return {
    enable_hint: hint,
    enable_headline: `<p>${description}</p>`,
    enable_disclaimer: tool.maintainer ? `<p>${thirdParty}</p>` : '',
    enable_about: `<p>${about}</p>`,
    disable_headline: question(name),
    disable_body: consequence,
  };
}
