import type { CloudFile } from '@core/models/files/cloud-file';
import { typeRefs } from '@core/models/files/file-types';
import { type Message, MessageTypeEnum } from '@core/models/chats/message';
import { IconBaseEnum, IconTable } from '@kit/icon/icon-table';
import { type Coordinates, coordinatesOf } from '@widgets/maps/coordinates';
import { messageKey } from '../history/loaded-messages';

/** One line that names a sticker or a place where its picture is not shown. */
export interface ContentLine {
  icon: `${IconBaseEnum}`;
  textKey: string;
}

const TEXTS = 'dashboard.chats.chat.';

/** Clients send one file in a message. Drawing thousands would stall the page. */
const MAX_SHOWN_FILES = 30;

/** The element with what a listed message holds. Its row is named by it. */
export const contentId = (message: Message): string => `message-${messageKey(message)}`;

const isPlace = ({ type }: Message): boolean =>
  type === MessageTypeEnum.Location || type === MessageTypeEnum.LiveLocation;

/** The message, or its place, stayed closed. */
export const isUnreadable = (message: Message): boolean =>
  !message.decrypted || (isPlace(message) && !!message.location?.encrypted && !message.location.decrypted);

/** Where the map of a location message lies. Any other message may carry its sender's position, but shows no map. */
export const placeOf = (message: Message): Coordinates | null =>
  isPlace(message) && !message.deleted && !isUnreadable(message) ? coordinatesOf(message.location) : null;

/** Nothing of the message is left, though nobody deleted it as a whole. */
export const hasLostContent = (message: Message): boolean =>
  !isUnreadable(message) &&
  !message.text &&
  !message.files.length &&
  !message.lostFiles.length &&
  !message.deleted &&
  !isPlace(message);

/** It failed, and more than the names of its files was kept for another try. */
export const mayResend = ({ sendingError, text, files, lostFiles }: Message): boolean =>
  sendingError && !(lostFiles.length && !text && !files.length);

/** What a bubble shows in place of its content; nothing while the content is there. */
export function noticeOf(message: Message): string | null {
  if (message.deleted)
    return `${TEXTS}${message.deletedByManager ? 'deletedMessageByManager' : 'deletedMessage'}`;
  if (isUnreadable(message)) return `${TEXTS}encryptedContent`;
  return hasLostContent(message) ? `${TEXTS}deletedFile` : null;
}

const isIcon = (name: string): name is `${IconBaseEnum}` => name in IconTable;

export const fileIcon = ({ ext, fileType }: CloudFile): `${IconBaseEnum}` => {
  const icon = typeRefs[ext]?.icon ?? '';
  if (fileType === 'zip') return IconBaseEnum.FileZip;
  if (isIcon(icon)) return icon;
  return fileType === 'audio' ? IconBaseEnum.Music : IconBaseEnum.File;
};

/** They have keys of their own, so they show whether or not their caption can be read. */
export const filesOf = (message: Message): readonly CloudFile[] =>
  message.deleted ? [] : message.files.slice(0, MAX_SHOWN_FILES);

const typeLines: Partial<Record<MessageTypeEnum, ContentLine>> = {
  [MessageTypeEnum.Sticker]: { icon: IconBaseEnum.Emoticon, textKey: `${TEXTS}chatAnswer.sticker` },
  [MessageTypeEnum.Location]: { icon: IconBaseEnum.LocationPin, textKey: `${TEXTS}chatAnswer.location` },
  [MessageTypeEnum.LiveLocation]: {
    icon: IconBaseEnum.LocationPin,
    textKey: `${TEXTS}chatMessage.cancelLiveLocation.title`,
  },
};

/** What a message holds besides words and files. */
export const lineOf = (message: Message): ContentLine | null =>
  message.deleted || isUnreadable(message) ? null : (typeLines[message.type] ?? null);

/** The words of a message; a sticker's text is only its id. */
export const wordsOf = (message: Message): string =>
  message.type === MessageTypeEnum.Sticker || message.deleted || isUnreadable(message)
    ? ''
    : (message.translated && message.translatedText) || message.text;

/** Whether a text runs as Arabic does: its first letter decides, whatever marks and digits lead it in. */
export const startsRightToLeft = (text: string): boolean => /^\P{L}*(?=\p{L})\p{Script=Arabic}/u.test(text);
