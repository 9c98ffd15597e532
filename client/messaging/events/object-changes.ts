import { ObjectChangeEvent } from '@base/protocol/push-events';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import type { Chat, ChatReference } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import type { CloudFolder } from '@core/models/files/cloud-folder';
import type { GeoLocation, Message } from '@core/models/chats/message';
import type { FileChangeAction } from '@core/models/files/storage-quota';
import type { Survey } from '@core/models/surveys/survey';
import type { User } from '@core/models/people/user';
import type { UserSettings } from '@core/models/people/user-settings';
export { ObjectChangeEvent } from '@base/protocol/push-events';

interface Notice {
  time: Date;
}
export interface ObjectChangeNotice extends Notice {
  change: ObjectChangeEvent;
}
export interface ChatNotice extends ObjectChangeNotice {
  chat: Chat;
  /** null when the event says nothing about it; the chat's own field is false then. */
  isFavorite: boolean | null;
  /** Conversations only: of a channel, an event of its own tells. */
  muted?: Date | null;
}
export interface EventNotice extends ObjectChangeNotice {
  event: CalendarEvent;
}
export interface DeletionNotice extends ObjectChangeNotice {
  /** of the message */
  id: number;
  deletedByManager: boolean;
  chat: ChatReference;
}
export interface PollNotice extends ObjectChangeNotice {
  poll: Survey;
}
export interface UserInfoNotice extends ObjectChangeNotice {
  userInfo: User;
}
export interface SettingsNotice extends ObjectChangeNotice {
  settings: UserSettings;
}
export interface MessageNotice extends ObjectChangeNotice {
  message: Message;
}
export interface LocationNotice extends ObjectChangeNotice {
  location: GeoLocation;
}
export interface CompanyMembershipNotice extends ObjectChangeNotice {
  company_id: number;
}
export interface FileNotice extends Notice {
  file: CloudFile;
  action: FileChangeAction;
}
export interface FolderNotice extends Notice {
  folder: CloudFolder;
  action: FileChangeAction;
}
/** One message that the user read on another device. */
export interface MessageReadNotice extends Notice {
  conversationId: number | null;
  channelId: number | null;
  messageId: number;
  threadId: number | null;
}
