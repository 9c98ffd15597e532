import { type Message, MessageKindEnum } from '@core/models/chats/message';
import { estimateFileHeight } from '@files/entries/file-bubble';
import { messageKey } from '../history/loaded-messages';

/** One message of the list with what stands before it. */
export interface MessageRow {
  key: string;
  message: Message;
  /** The message begins a day. */
  startsDay: boolean;
  isFirstUnread: boolean;
  /** Continues the message before it. */
  belongsTogether: boolean;
  isEvent: boolean;
}

const GROUP_MS = 2 * 60 * 1000;
const ROW_HEIGHT = 56;
const QUOTE_HEIGHT = 52;

/** Assumed for a row until it was drawn once. */
export const estimateHeight = ({ files, replyTo }: Message): number =>
  files.reduce((sum, file) => sum + estimateFileHeight(file), ROW_HEIGHT + (replyTo ? QUOTE_HEIGHT : 0));

/** Not kept with the message: travellers change their time zone. */
export const dayOf = ({ time }: Message): number => new Date(time).setHours(0, 0, 0, 0);

export function startsDay(messages: readonly Message[], at: number): boolean {
  const isLaterThan = (other: number) => dayOf(messages[at]) > dayOf(messages[other]);
  let before = at - 1;
  // Behind a message that failed days ago, the day goes on.
  while (before > 0 && !messages[before].id && isLaterThan(before)) before--;
  return before < 0 || isLaterThan(before);
}

export function rowAt(messages: readonly Message[], at: number, firstUnread: Message | null): MessageRow {
  const message = messages[at];
  const before = messages[at - 1] as Message | undefined;
  const isEvent = message.kind !== MessageKindEnum.Message;
  const isFirstUnread = !!firstUnread && messageKey(firstUnread) === messageKey(message);
  const isOfGroup = before?.kind === MessageKindEnum.Message && before.sender.id === message.sender.id;
  return {
    key: String(messageKey(message)),
    message,
    startsDay: startsDay(messages, at),
    isFirstUnread,
    belongsTogether:
      !isEvent && isOfGroup && !isFirstUnread && message.microTime - before.microTime <= GROUP_MS,
    isEvent,
  };
}
