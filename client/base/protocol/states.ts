// Types and states of records, as clients and servers write them. Both compile against it.

/** To whom an event belongs; `typeId` is the id of that user, channel or organisation. */
export enum CalendarEventType {
  Personal = 'personal',
  Channel = 'channel',
  Company = 'company',
}

export enum EventRepeatOption {
  None = 'none',
  Daily = 'daily',
  Weekly = 'weekly',
  Monthly = 'monthly',
  Yearly = 'yearly',
}

export enum EventInviteStatus {
  Accepted = 'accepted',
  Declined = 'declined',
  Open = 'open',
}

export enum SurveyAnswerType {
  Text = 'text',
  Date = 'date',
}

export enum PollPrivacyType {
  Open = 'open',
  Hidden = 'hidden',
  Anonymous = 'anonymous',
}

export enum SurveyInviteType {
  Users = 'users',
  Channels = 'channels',
}

/** Which surveys are listed: the tabs of their page. */
export enum SurveyListConstraint {
  createdByAndNotArchived = 'created_by_and_not_archived',
  invitedAndNotArchived = 'invited_and_not_archived',
  archivedOrOver = 'archived_or_over',
}

export enum KeyFormat {
  PEM = 'pem',
  JWK = 'jwk',
}

export enum RSAKeyType {
  Encryption = 'encryption',
  Signing = 'signing',
}

/** How a device without password asks to be let in. */
export enum AuthRequestType {
  Device = 'device',
  Email = 'email',
  QrCode = 'qrcode',
}

export enum ShareLinkStatus {
  Active = 'active',
  Revoked = 'revoked',
}

export enum CallType {
  Audio = 'audio',
  Video = 'video',
}

/** What a notification is about. As it travels: "event_invite". */
export enum NotificationType {
  Invite = 'invite',
  NewDevice = 'newDevice',
  KeyRequest = 'keyRequest',
  EventInvite = 'eventInvite',
  EventCreated = 'eventCreated',
  EventInviteResponse = 'eventInviteResponse',
  MembershipRequest = 'membershipRequest',
  MembershipGranted = 'membershipGranted',
  PollEdited = 'pollEdited',
  PollInvited = 'pollInvited',
  PollAnswered = 'pollAnswered',
  MembershipExpires = 'membershipExpires',
  PollExistsWhileJoined = 'pollExistsWhileJoined',
  TotpResetted = 'totpResetted',
  TotpVerified = 'totpVerified',
}
