// What clients and servers call by the same name in chats. Both compile against it.

export enum ChatTypeEnum {
  Channel = 'channel',
  Conversation = 'conversation',
}

export enum ChannelTypeEnum {
  Public = 'public',
  /** encrypted with one access key for the chat */
  Closed = 'closed',
  Password = 'password',
  Company = 'company',
  ContactGroup = 'contactgroup',
  /** encrypted between the members' devices */
  Encrypted = 'encrypted',
}

/** Who may write. */
export enum WritableEnum {
  All = 'all',
  Selected = 'selected',
}

/** Who may invite. */
export enum ChannelInvitePermission {
  All = 'all',
  Manager = 'manager',
}

export enum MessageTypeEnum {
  Text = 'text',
  Location = 'location',
  LiveLocation = 'livelocation',
  Audio = 'audio',
  Sticker = 'sticker',
}

/** An ordinary message, or something that happened in the chat. */
export enum MessageKindEnum {
  Message = 'message',
  KeyResetted = 'key_resetted',
  Left = 'left',
  Joined = 'joined',
  EventCreated = 'event_created',
  Encrypted = 'encrypted',
  NewSecretGenerated = 'new_secret_generated',
  CallStarted = 'call_start',
  CallEnded = 'call_ended',
  PollInvited = 'poll_invited',
}

/** Other lines of the chat itself are news for nobody; whoever misses a call learns it from its line. */
export const KINDS_TO_READ: readonly `${MessageKindEnum}`[] = ['message', 'call_start'];
