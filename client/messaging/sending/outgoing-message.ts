import type { Chat } from '@core/models/chats/chat';
import { CloudFile } from '@core/models/files/cloud-file';
import { itemName } from '@core/models/files/cloud-item';
import { typeRefs } from '@core/models/files/file-types';
import {
  type GeoLocation,
  Message,
  MessageKindEnum,
  type MessageMetaInfo,
  MessageTypeEnum,
} from '@core/models/chats/message';
import type { User } from '@core/models/people/user';

export interface OutgoingMessageDetails {
  type?: MessageTypeEnum;
  location?: GeoLocation | null;
  isForwarded?: boolean;
  metaInfo?: MessageMetaInfo | null;
  /** The message answered. */
  replyTo?: Message['replyTo'];
}

/** A message as its sender sees it before the server has it. */
export function makeOutgoingMessage(
  sender: User | undefined,
  text: string | null | undefined,
  file: CloudFile | null | undefined,
  chat: Chat | null | undefined,
  details: OutgoingMessageDetails,
): Message {
  const message = new Message();
  message.kind = MessageKindEnum.Message;
  message.type = details.type ?? MessageTypeEnum.Text;
  message.text = text ?? '';
  if (file) message.files = [file];
  if (chat) message.chat = chat;
  if (sender) message.sender = sender;
  message.time = new Date();
  message.microTime = message.time.getTime();
  message.location = details.location ?? null;
  message.metaInfo = details.metaInfo ?? null;
  message.isForwarded = details.isForwarded ?? false;
  message.replyTo = details.replyTo ?? null;
  message.ownMessage = message.newMessage = message.decrypted = true;
  return message;
}

/** The kinds that show a picture or play, by the icon of their file type. */
const playableTypes: Readonly<Record<string, string>> = { photo: 'image', movie: 'video', music: 'audio' };

/** The model of a picked or pasted file. Width and height of a picture or video follow once it is loaded. */
export function makeFileToSend(native: File): CloudFile {
  const file = new CloudFile();
  const dot = native.name.lastIndexOf('.');
  file.name = itemName(native.name);
  file.ext = dot < 0 ? '' : native.name.slice(dot + 1).toLowerCase();
  file.fileType = playableTypes[typeRefs[file.ext]?.icon ?? ''] ?? 'file';
  file.hasPreview = file.fileType === 'image' || file.fileType === 'video';
  file.nativeFileObject = native;
  if (file.fileType === 'file') return file;

  file.preview = URL.createObjectURL(native);
  if (file.fileType === 'image') {
    const image = new Image();
    image.onload = () => Object.assign(file, { width: image.naturalWidth, height: image.naturalHeight });
    image.src = file.preview;
  } else if (file.fileType === 'video') {
    const video = document.createElement('video');
    video.onloadedmetadata = () =>
      Object.assign(file, { width: video.videoWidth, height: video.videoHeight });
    video.src = file.preview;
  }
  return file;
}
