/*
 * Describes the demo's two companies, their channels, the additional roles and the offered
 * features as plain data, without any logic. A company holds its channels, and a channel names its
 * people by short names such as "lene", which also serve as keys for the personal storages. The
 * types check the shape of an entry but not these names, so a misspelt person compiles. The large
 * demo copies its new channels from a closed and a public one of the first company, which
 * therefore has to keep one of each.
 */
import type { ChannelRecord } from '../chats/tables';
import { MANAGER_RIGHTS, MEMBER_RIGHTS } from '../company/rights';

/** Names of people, or a contact group whose members belong. */
type Members = string[] | { group: string } | 'everybody';

/**
 * One channel as data. What is left out does not apply: a channel without "muted" is muted by
 * nobody, one without "history" names no file to read messages from.
 */
export interface DemoChannel {
  name: string;
  topic: string;
  /**
   * Taken from the channel table's own type, so an entry cannot use a kind of channel that the
   * table does not know.
   */
  type: ChannelRecord['type'];
  /**
   * Three forms are possible: a list of short names, a contact group as in "on-call", or everybody
   * as in "it-help".
   */
  members: Members;
  /**
   * Short names again. Where the members are listed by name, the managers are among them, and a
   * new entry should keep to that, as the type does not demand it.
   */
  managers: string[];
  /** A file of the folder "history", or a part of one, such as "coast/boats". */
  history?: string;
  /** Only members find it otherwise. */
  visible?: true;
  /**
   * The type allows true or nothing, so an ordinary channel leaves the field out instead of
   * writing false.
   */
  onlyManagersWrite?: true;
  /**
   * Belongs to the type "password". The compiler does not tie the two together, so whoever changes
   * one has to look after the other.
   */
  password?: string;
  disclaimer?: string;
  /**
   * Short names of single people, as in "muted" and "unread": these are settings of a person for
   * this channel, not of the channel itself.
   */
  favorites?: string[];
  muted?: string[];
  /** How many of the last messages somebody has not read yet. */
  unread?: Record<string, number>;
}

/**
 * A company with everything in it. Channels are nested here, so they need no reference to their
 * company.
 */
export interface DemoCompany {
  name: string;
  /** Its tile: a white line on a colour, 40 by 40. */
  logo: { ground: string; line: string };
  /**
   * One short name, who also has to be a member: "lene" is covered by "everybody", "mara" stands
   * in the list of her company.
   */
  manager: string;
  /**
   * Unlike a channel, a company cannot take its members from a contact group; names or everybody
   * are the two choices.
   */
  members: string[] | 'everybody';
  channels: DemoChannel[];
}

/**
 * The members' rights under the name that the demo uses. It is the same array as in the company's
 * rights, not a copy, so a change there reaches the demo as well.
 */
export const MEMBER_PERMISSIONS = MEMBER_RIGHTS;

/**
 * Also shared, not copied, and the "{{admins}}" role below points to the same array. "Shift lead"
 * in contrast spreads the members' rights into a new array before adding two, which leaves the
 * original untouched.
 */
export const MANAGER_PERMISSIONS = MANAGER_RIGHTS;

/** Roles that nobody holds yet. A name in double braces is a built-in role, which clients translate. */
export const FURTHER_ROLES = [
  { name: '{{admins}}', permissions: MANAGER_PERMISSIONS, editable: false },
  { name: '{{guests}}', permissions: ['list_users', 'restriction_userlist_requires_input'], editable: false },
  {
    name: 'Shift lead',
    permissions: [...MEMBER_PERMISSIONS, 'create_broadcast_messages', 'create_company_events'],
    editable: true,
  },
];

/**
 * Plain strings without a union type behind them, so the compiler does not notice a misspelt
 * feature. The same goes for the tools below.
 */
export const FEATURES = ['marketplace', 'managed-channels', 'files-e2e', 'export-users'];
export const TOOLS = [
  'calendar',
  'survey',
  'voip',
  'broadcasts',
  'read-only-channels',
  'sync',
  'giphy',
  'webhooks',
  'collaboard',
];
export const STATUSES = ['Available', 'In a meeting', 'On site', 'Do not disturb'];

/** The first of the printed accounts, and whom they have compared keys with. */
export const VERIFIED_CONTACTS: [owner: string, contacts: string[]] = ['lene', ['mara', 'ilse']];

/**
 * The members of the second company belong to the first as well, since that one takes everybody;
 * they show what an account in two companies looks like. The nested spreads in long member lists
 * merely break the lines and yield one flat list. Settings can differ within a channel: in
 * "announcements" lene has muted it and left the last seven messages unread, mara two.
 * "incident-vault" has no history, and "coast/boats" names a part of a history.
 */
export const companies: DemoCompany[] = [
  {
    name: 'Norrvik Grid',
    logo: { ground: '#2c6e63', line: 'M15 27V13l10 14V13' },
    manager: 'lene',
    members: 'everybody',
    channels: [
      {
        name: 'announcements',
        topic: 'Few words that concern everybody',
        type: 'company',
        members: 'everybody',
        managers: ['sofia', 'lene', 'nadia', 'ifeoma', 'dieter', 'chiara'],
        history: 'announcements',
        onlyManagersWrite: true,
        muted: ['lene'],
        unread: { lene: 7, mara: 2, tobias: 3 },
      },
      {
        name: 'control-room',
        topic: 'Move to the new control room, Saturday 06:00',
        type: 'closed',
        members: [
          ...['lene', 'mara', 'ilse', 'jonas', 'yusuf', 'petra'],
          ...['nadia', 'karim', 'henrik', 'dieter', 'greta', 'amira'],
        ],
        managers: ['lene', 'ilse'],
        history: 'control-room',
        favorites: ['lene', 'mara', 'ilse'],
        unread: { lene: 1, ilse: 1 },
      },
      {
        name: 'on-call',
        topic: 'Shift notes, three times a day',
        type: 'contactgroup',
        members: { group: 'On call' },
        managers: ['lene'],
        history: 'handovers',
        favorites: ['lene', 'yusuf'],
      },
      {
        name: 'field-service-east',
        topic: 'Routes, stations and who has the long ladder',
        type: 'public',
        members: ['henrik', 'wanjiru', 'rasmus', 'mateo', 'zola', 'tobias', 'bao', 'lene'],
        managers: ['henrik'],
        history: 'field-service-east',
        visible: true,
        favorites: ['tobias'],
        unread: { tobias: 2 },
      },
      {
        name: 'Works council',
        topic: 'Was hier steht, bleibt hier',
        type: 'closed',
        members: ['greta', 'dieter', 'henrik', 'lene'],
        managers: ['greta'],
        history: 'works-council',
      },
      {
        name: 'it-help',
        topic: 'Ask here before you restart anything',
        type: 'public',
        members: 'everybody',
        managers: ['noor', 'ilse', 'takeo'],
        history: 'it-help',
        visible: true,
        unread: { mara: 1 },
      },
      {
        name: 'canteen',
        topic: 'Heute auf dem Teller',
        type: 'public',
        members: [
          ...['elif', 'ewa', 'petra', 'rasmus', 'zola', 'mateo', 'wanjiru'],
          ...['maeve', 'yusuf', 'lene', 'ifeoma', 'mara', 'tobias'],
        ],
        managers: ['elif'],
        history: 'canteen',
        visible: true,
      },
      {
        name: 'مشروع الشراكة',
        topic: 'تنسيق زيارة الزملاء من المحطة الشريكة',
        type: 'public',
        members: ['karim', 'amira', 'noor', 'lene'],
        managers: ['karim'],
        history: 'arabic',
        visible: true,
        unread: { lene: 2 },
      },
      {
        name: 'storm-desk',
        topic: 'Open only while it blows',
        type: 'password',
        password: 'westwind',
        members: ['lene', 'yusuf', 'pavel', 'henrik', 'tobias'],
        managers: ['lene', 'pavel'],
        history: 'storm-desk',
        visible: true,
        disclaimer: 'Numbers only. Everything written here goes into the storm report.',
      },
      {
        name: 'night-shift',
        topic: 'For those who see the fox',
        type: 'closed',
        members: ['pavel', 'anneke', 'yusuf'],
        managers: ['pavel'],
        history: 'night-shift',
        visible: true,
      },
      {
        name: 'safety-first',
        topic: 'One picture a week, one minute of thinking',
        type: 'public',
        members: ['ifeoma', 'oona', 'dieter', 'henrik', 'zola', 'wanjiru', 'mateo', 'rasmus'],
        managers: ['ifeoma'],
        history: 'safety-first',
        visible: true,
      },
      {
        name: 'cycling-to-work',
        topic: 'Paths, pumps and lost helmets',
        type: 'public',
        members: ['maeve', 'samuel', 'rasmus', 'noor', 'wanjiru'],
        managers: ['maeve'],
        history: 'cycling',
        visible: true,
      },
      {
        name: 'incident-vault',
        topic: 'Opens on known devices only',
        type: 'encrypted',
        members: ['ilse', 'karim'],
        managers: ['ilse'],
        visible: true,
      },
    ],
  },
  {
    name: 'Coast Watch Norrvik',
    logo: { ground: '#2f5d8a', line: 'M10 17c3.3-3 6.7-3 10 0s6.7 3 10 0M10 24c3.3-3 6.7-3 10 0s6.7 3 10 0' },
    manager: 'mara',
    members: ['mara', 'lene', 'tobias', 'rasmus', 'zola'],
    channels: [
      {
        name: 'boats',
        topic: 'Watches, tanks and weather',
        type: 'public',
        members: 'everybody',
        managers: ['mara'],
        history: 'coast/boats',
        visible: true,
        unread: { lene: 1 },
      },
      {
        name: 'training',
        topic: 'Thursdays at seven, boat house',
        type: 'public',
        members: ['mara', 'lene', 'rasmus', 'zola'],
        managers: ['zola'],
        history: 'coast/training',
        visible: true,
      },
      {
        name: 'office',
        topic: 'Insurance, keys, coffee money',
        type: 'closed',
        members: ['mara', 'lene'],
        managers: ['mara'],
        history: 'coast/office',
      },
    ],
  },
];
