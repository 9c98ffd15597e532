import type { CompanyJson } from '@base/protocol/companies';
import type { Company, CompanySettings, PasswordRestrictions } from '@core/models/company/company';
import { integerOrZero, modelOf, text } from '@core/models/reading';

/** An organisation in the list of all that the server holds. */
export class CompanySummary extends modelOf<CompanyJson>()({
  id: integerOrZero,
  name: text,
  users: (sent): Company['users'] => sent ?? { active: 0, created: 0 },
}) {}

export interface CompanyChanges {
  managerId: number;
  name: string;
  /** Storage of each user, in kilobytes. */
  quota: number;
  /** null: no limit */
  maxUsers: number | null;
  onlinePayment?: boolean;
  freemium?: boolean;
  domain: string | null;
}

/** The server knows a market by its member name; people read the value. */
export enum CompanyMarket {
  PA = 'Public Authorities',
  HLS = 'Homeland Security',
  EH = 'EHealth',
  DEF = 'Defence/Space',
  IND = 'Industry',
  EDU = 'Education',
  other = 'other',
}

export interface CompanyMarketChoice {
  market: keyof typeof CompanyMarket;
  /** What "other" stands for. */
  marketOther: string;
}

export type CompanySettingKey = Exclude<keyof CompanySettings, 'deserialize'> | keyof PasswordRestrictions;

export enum EmailTemplateId {
  ChannelNotification = 'channel_notification',
  ChannelNotificationText = 'channel_notification_text',
  ConversationNotification = 'conversation_notification',
  ConversationNotificationText = 'conversation_notification_text',
  EmailValidation = 'email_validation',
  EmailValidationText = 'email_validation_text',
  InviteNotification = 'invite_notification',
  InviteNotificationText = 'invite_notification_text',
  SendRegisterKey = 'send_register_key',
  SendRegisterKeyText = 'send_register_key_text',
  SendRestoreKey = 'send_restore_key',
  SendRestoryKeyText = 'send_restore_key_text',
  MembershipExpiry = 'membership_expiry',
  MembershipExpiryText = 'membership_expiry_text',
  LoginNotification = 'login_notification',
  LoginNotificationText = 'login_notification_text',
  AuthRequest = 'auth_request',
  AuthRequestText = 'auth_request_text',
}

export type EmailTemplates = Partial<Record<EmailTemplateId, { content: string }>>;

/** A bar of a statistic; its bounds are unix seconds, the end is not part of it. */
export interface UsageBucket {
  begin: number;
  end: number;
  number: number;
}

export interface Usage {
  /** Messages. */
  sent: UsageBucket[];
  /** Kilobytes. */
  uploaded: UsageBucket[];
}

/** A line of the report on a tried login. */
export interface SimulationStep {
  depth: number;
  type: 'info' | 'warn' | 'error';
  text: string;
}
