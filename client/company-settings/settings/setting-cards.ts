/*
 * Describes the company settings screen as data: which cards exist, in which order, and which
 * controls edit which setting. Small builders produce the entries; a control is first a function
 * waiting for its card's text group, and card() calls it with that group to complete the
 * translation keys. SettingCardComponent takes one entry and the form, so most new settings need
 * only a line in the table. The keys are typed against CompanySettings, so a misspelt one does not
 * compile.
 */
import { type Company, type CompanySettings, EmailValidationEnum } from '@core/models/company/company';
import { CompanyFeaturesEnum } from '@base/protocol/companies';
import type { Option } from '@kit/selection/select-box.component';

export enum CompanySettingId {
  ManualAccountCreation = 'manual-account-creation',
  ChannelMessageAutoDelete = 'channel-messages-auto-delete',
  AllowSelfDeleteAccount = 'account-self-deletion',
  AllowUserDeleteMessage = 'allow-user-delete-messages',
  AccountExpiryNotifcation = 'account-expiry-notification',
  NewAccountDefaultLanguage = 'new-account-default-language',
  AppAutoStart = 'app-auto-start',
  EmailConfirmation = 'email-confirmation',
  AllowDomainsList = 'allow-domains-list',
  NewDeviceEmailNotification = 'new-device-email-notification',
  MobilePinProtection = 'mobile-pin-protection',
  MobilePinReentryInterval = 'mobile-pin-reentry-interval',
  MobileGPSSettings = 'mobile-gps-settings',
  MobileContentExport = 'mobile-content-export',
  MobileContentImport = 'mobile-content-import',
  FileSharingLinks = 'file-sharing-links',
  LocksreenNotifcations = 'lockscreen-notifications',
  NumberActiveDevices = 'number-active-devices',
  ChangeLoginData = 'change-login-data',
  CreatePublicChannels = 'create-public-channels',
  MessageStorageTime = 'message-storage-time',
  RegisteredDeviceManagement = 'registered-device-management',
  GenerateLinksPreviews = 'generate-link-previews',
  LikeAdditionalInformation = 'like-additional-information',
  NonE2EEFileSharing = 'non-e2ee-file-sharing',
  AuthEnforceTotp = 'auth-enforce-totp',
}

/**
 * The method and the two excluded properties cannot be named as a setting key.
 */
export type SettingValues = Omit<CompanySettings, 'deserialize' | 'status' | 'password_restrictions'>;
export type SettingKey = keyof SettingValues;
/**
 * Message lifetimes that the form handles apart from other settings: they are entered as text in
 * days and can also be set to never end.
 */
export type StorageKey = 'ttl_content' | 'ttl_marked_content' | 'ttl_server_content';

// All texts below are translation keys.

interface Switch {
  /**
   * The kind tells the members of the SettingControl union apart, so checking it narrows the type
   * to the right fields.
   */
  kind: 'switch';
  key: SettingKey;
  on: string;
  off: string;
  /** The switch is on while the setting is false. */
  inverted?: boolean;
  note?: string;
  hintWhileOff?: string;
}

/**
 * The kinds 'storage' and 'channelDays' accept only their own keys, since their values are entered
 * in days and not picked or switched.
 */
export type SettingControl =
  | Switch
  | { kind: 'choice'; key: SettingKey; options: Option[] }
  | { kind: 'notice'; key: SettingKey; label: string; optional: boolean }
  | { kind: 'storage'; key: StorageKey; label: string; hint: string }
  | { kind: 'channelDays'; key: 'channel_message_ttl_default' };

export interface SettingCard {
  id: CompanySettingId;
  title: string;
  description: string;
  controls: SettingControl[];
  /** Its controls can be tried without the right to edit, but not saved. */
  staysUsable?: boolean;
  /**
   * Takes the company, as the answer can depend on its permissions or features. Only the storage
   * and file sharing cards below set it, so callers must cope with its absence.
   */
  isOffered?: (company: Company) => boolean;
}

const Id = CompanySettingId;
const TEXTS = 'dashboard.companySettings.settings';
/**
 * The order matters: policy() pairs these values with the text keys 0 to 3 by position, so
 * 'required' gets options.0 and 'off' gets options.3. Reordering them would show the wrong texts.
 */
const POLICIES = ['required', 'default_on', 'default_off', 'off'];
const { Deactivated, Optional, Required } = EmailValidationEnum;

/** A control, once it knows the group of texts that its card uses. */
type Control = (group: string) => SettingControl;

/**
 * The group is given once and reaches the title, the description and each control. A group may
 * contain dots, as 'automatic.channel.messages.deletion' does, and then leads deeper into the
 * texts.
 */
const card = (id: CompanySettingId, group: string, ...controls: Control[]): SettingCard => ({
  id,
  title: `${TEXTS}.${group}.title`,
  description: `${TEXTS}.${group}.description`,
  controls: controls.map((control) => control(group)),
});

/**
 * Returns a copy with the mark set; SettingCardComponent then leaves the card unlocked for those
 * who may not edit.
 */
const usable = (setting: SettingCard): SettingCard => ({ ...setting, staysUsable: true });

/**
 * For example, toggle('autostart') called with 'autoStart' takes its texts from autoStart.active
 * and autoStart.notActive. As more is spread last, it can replace these texts as well as add
 * inverted or a hint. The contact card calls the inner function itself, because its two switches
 * need different groups.
 */
const toggle =
  (key: SettingKey, more: Partial<Switch> = {}): Control =>
  (group) => ({
    kind: 'switch',
    key,
    on: `${TEXTS}.${group}.active`,
    off: `${TEXTS}.${group}.notActive`,
    ...more,
  });

/**
 * Shows the same label in both states and explains it in a note. Both texts are replaced, so the
 * card's group has no effect here, which lets two such switches with different texts share a card.
 */
const explainedToggle = (key: SettingKey, label: string): Control =>
  toggle(key, { on: label, off: label, note: `${label}.description` });

/** `names` end the options' text keys; by default the values do. */
const choice =
  (key: SettingKey, values: (string | number)[], names = values): Control =>
  (group) => ({
    kind: 'choice',
    key,
    options: values.map((value, index) => ({ value, text: `${TEXTS}.${group}.options.${names[index]}` })),
  });

/**
 * The values are words but their texts are numbered, hence the separate names.
 */
const policy = (key: SettingKey): Control => choice(key, POLICIES, [0, 1, 2, 3]);

/**
 * Ignores the card's group, since the label's key is complete. Only the first notice is not
 * optional.
 */
const notice =
  (key: SettingKey, name: 'first' | 'second' | 'third'): Control =>
  () => ({
    kind: 'notice',
    key,
    label: `${TEXTS}.expiryNotification.label.${name}`,
    optional: name !== 'first',
  });

/**
 * Also ignores the group. The name picks the texts, while the key picks the setting: 'marked' goes
 * with ttl_marked_content, for instance.
 */
const storage =
  (key: StorageKey, name: 'normal' | 'marked' | 'server'): Control =>
  () => ({
    kind: 'storage',
    key,
    label: `${TEXTS}.storage.${name}.label`,
    hint: `${TEXTS}.storage.${name}.description`,
  });

/** In the order shown. */
export const settingCards: readonly SettingCard[] = [
  usable(card(Id.ManualAccountCreation, 'accountCreation', toggle('manual_account_creation'))),
  usable(
    card(
      Id.ChannelMessageAutoDelete,
      'automatic.channel.messages.deletion',
      toggle('channel_message_ttl_enabled'),
      () => ({ kind: 'channelDays', key: 'channel_message_ttl_default' }),
    ),
  ),
  usable(card(Id.AllowSelfDeleteAccount, 'accountSelfDeletion', toggle('self_deletion'))),
  usable(
    card(
      Id.AllowUserDeleteMessage,
      'deleteMessages',
      explainedToggle('can_delete_messages', `${TEXTS}.deleteMessages.active`),
      explainedToggle('channelmanager_can_delete_messages', `${TEXTS}.deleteMessagesBy.manager.active`),
    ),
  ),
  card(
    Id.AccountExpiryNotifcation,
    'expiryNotification',
    notice('membership_expired_notify_1', 'first'),
    notice('membership_expired_notify_2', 'second'),
    notice('membership_expired_notify_3', 'third'),
  ),
  card(Id.NewAccountDefaultLanguage, 'accountDefaultLanguage', choice('language', ['de', 'en'])),
  usable(card(Id.AppAutoStart, 'autoStart', toggle('autostart'))),
  card(Id.EmailConfirmation, 'mailActivation', () => ({
    kind: 'choice',
    key: 'email_validation',
    options: [Deactivated, Optional, Required].map((value) => ({
      value,
      text: `${TEXTS}.mailActivation.${value}`,
    })),
  })),
  card(Id.AllowDomainsList, 'allowDomainsList', toggle('company_domains_act_as_whitelist_for_emailaddress')),
  card(
    Id.NewDeviceEmailNotification,
    'forceDeviceNotifications',
    toggle('force_device_notifications', { inverted: true }),
  ),
  card(Id.MobilePinProtection, 'pin', policy('device_pin')),
  card(Id.MobilePinReentryInterval, 'rePin', choice('device_pin_delay', [0, 30, 60, 120, 180, 240, 300])),
  card(Id.MobileGPSSettings, 'gps', policy('device_gps')),
  card(Id.MobileContentExport, 'export', toggle('file_export')),
  card(Id.MobileContentImport, 'import', toggle('file_import')),
  card(Id.FileSharingLinks, 'share', toggle('share_links')),
  card(Id.LocksreenNotifcations, 'push', policy('lockscreen_content')),
  card(Id.NumberActiveDevices, 'devices', choice('client_count', [0, 1, 2, 3])),
  card(
    Id.ChangeLoginData,
    'contact',
    () => toggle('may_change_email')('contact.mail'),
    () => toggle('may_change_password')('contact.password'),
  ),
  card(Id.CreatePublicChannels, 'channels', toggle('open_channels')),
  {
    ...card(
      Id.MessageStorageTime,
      'storage',
      storage('ttl_content', 'normal'),
      storage('ttl_marked_content', 'marked'),
      storage('ttl_server_content', 'server'),
    ),
    // Message lifetimes have a permission of their own, read from the company that is passed in.
    isOffered: ({ permissions }) => permissions.adminEditCompanySettingsMessageTtl,
  },
  card(Id.RegisteredDeviceManagement, 'deactivateDevices', toggle('device_login_management')),
  card(Id.GenerateLinksPreviews, 'linkPreview', toggle('link_preview')),
  card(Id.LikeAdditionalInformation, 'showLikesInfo', toggle('show_message_reaction_details')),
  {
    ...card(
      Id.NonE2EEFileSharing,
      'preventE2EShare',
      toggle('share_unencrypted_files_into_encrypted_chats', { inverted: true }),
    ),
    // Offered only to a company that has the file encryption feature.
    isOffered: (company) => company.hasFeature(CompanyFeaturesEnum.FileEncryption),
  },
  card(
    Id.AuthEnforceTotp,
    'multiFactorAuthentication',
    toggle('auth_enforce_totp', {
      on: `${TEXTS}.multiFactorAuthentication.required`,
      off: `${TEXTS}.multiFactorAuthentication.optional`,
      hintWhileOff: `${TEXTS}.multiFactorAuthentication.hint`,
    }),
  ),
];
