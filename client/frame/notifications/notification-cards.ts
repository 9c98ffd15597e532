import { type CalendarEvent, CalendarEventType, isSeries } from '@core/models/calendar/calendar-event';
import { EventInviteStatus } from '@api/calendar/event-response.service';
import { daysOfEvent, localTimesOf } from '@base/event-days';
import { displayText } from '@base/text/display-text';
import type { ChannelInvite, Chat } from '@core/models/chats/chat';
import type { Device } from '@core/models/people/device';
import type { User } from '@core/models/people/user';
import {
  type MembershipExpiry,
  NotificationType,
  type ServerNotification,
} from '@core/models/server/server-notification';
import type { Survey } from '@core/models/surveys/survey';
import type { NotificationActionsService } from '@messaging/notifications/notification-actions.service';
import { shortDatePattern } from '@kit/text/short-date';
import dayjs from 'dayjs';

export type Translate = (key: string, parameters?: Record<string, string>) => string;

/** A piece of a sentence. Names are pieces of their own, set in bold and never read as markup. */
export interface TextPiece {
  text: string;
  isBold?: boolean;
}

export interface CardButton {
  /** Translation key. */
  label: string;
  run: (actions: NotificationActionsService, notification: ServerNotification) => Promise<void>;
  testId?: string;
}

export interface Card {
  /** When the event is. */
  headline?: string;
  sentence: TextPiece[];
  /** The last one is the positive answer. */
  buttons?: CardButton[];
}

const TEXTS = 'dashboard.chats.sidebar.chatNotifications';
const MAX_PIECE_LENGTH = 500;

/** "Today | 14:05"; the weekday within the coming week; else the short date. */
export function calendarDate(date: Date, translate: Translate, isAllDay = false): string {
  const moment = dayjs(date);
  const days = moment.startOf('day').diff(dayjs().startOf('day'), 'day');
  let day = moment.format(days > 1 && days < 7 ? 'dddd' : shortDatePattern(dayjs.locale()));
  if (days === 0 || days === 1) day = translate(days ? 'moment.tomorrow' : 'moment.today');
  return isAllDay ? day : `${day} | ${moment.format('HH:mm')}`;
}

const decline = (run: CardButton['run']): CardButton => ({ label: `${TEXTS}.invite.decline`, run });
const accept = (run: CardButton['run']): CardButton => ({ label: `${TEXTS}.invite.accept`, run });
const showPoll: CardButton = { label: `${TEXTS}.poll.show`, run: (actions, one) => actions.showPoll(one) };

const eventButtons: Partial<Record<CalendarEventType, CardButton[]>> = {
  [CalendarEventType.Personal]: [
    decline((actions, one) => actions.respondToEvent(one, EventInviteStatus.Declined)),
    accept((actions, one) => actions.respondToEvent(one, EventInviteStatus.Accepted)),
  ],
  [CalendarEventType.Channel]: [
    { label: `${TEXTS}.invite.show`, run: (actions, one) => actions.showEvent(one) },
  ],
};

/** Joins texts and bold names with blanks, except before punctuation. */
function sentence(...pieces: (string | { name: string })[]): TextPiece[] {
  return pieces.flatMap((piece, index) => {
    const isBold = typeof piece !== 'string';
    const text = displayText(isBold ? piece.name : piece, MAX_PIECE_LENGTH).trim();
    const hasBlank = index > 0 && (isBold || !/^[.,،]/.test(text));
    return [...(hasBlank ? [{ text: ' ' }] : []), { text, isBold }];
  });
}

/** One function for each type of notification; it is given the content that goes with the type. */
const cards: Record<NotificationType, (content: never, t: Translate) => Card> = {
  [NotificationType.TotpResetted]: (_, t) => ({ sentence: sentence(t(`${TEXTS}.totpResetted.message`)) }),
  [NotificationType.TotpVerified]: (_, t) => ({ sentence: sentence(t(`${TEXTS}.totpVerified.message`)) }),
  [NotificationType.NewDevice]: ({ appName, ipAddress }: Device, t) => ({
    sentence: sentence(t(`${TEXTS}.newDevice.new`, { appName: programOf(appName), ipAddress })),
  }),
  [NotificationType.Invite]: ({ sender, channel, status }: ChannelInvite, t) => ({
    sentence: sentence(sender, t(`${TEXTS}.invite.message.1`), channel, t(`${TEXTS}.invite.message.2`)),
    buttons:
      status === 'open'
        ? [
            decline((actions, one) => actions.declineInvite(one)),
            {
              ...accept((actions, one) => actions.acceptInvite(one)),
              testId: 'notification-bubble_invite_accept_btn',
            },
          ]
        : [],
  }),
  [NotificationType.KeyRequest]: (member: User, t) => ({
    sentence: sentence(t(`${TEXTS}.keyRequest.message.1`), member, t(`${TEXTS}.keyRequest.message.2`)),
    buttons: [
      decline((actions, one) => actions.delete(one)),
      { label: `${TEXTS}.keyRequest.send`, run: (actions, one) => actions.sendKeys(one) },
    ],
  }),
  [NotificationType.MembershipRequest]: ({ name }: Chat, t) => ({
    sentence: sentence(t(`${TEXTS}.membershipRequest.message`), { name: `#${name}` }, '.'),
    buttons: [
      {
        label: `${TEXTS}.membershipRequest.show`,
        run: (actions, one) => actions.showMembershipRequests(one),
      },
    ],
  }),
  [NotificationType.MembershipGranted]: ({ name }: Chat, t) => ({
    sentence: sentence(
      t(`${TEXTS}.membershipGranted.message.1`),
      { name: `#${name}` },
      t(`${TEXTS}.membershipGranted.message.2`),
    ),
  }),
  [NotificationType.MembershipExpires]: ({ companyName, expires }: MembershipExpiry, t) => ({
    sentence: sentence(
      t(`${TEXTS}.membershipExpires.message.1`),
      { name: companyName },
      t(`${TEXTS}.membershipExpires.message.2`),
      { name: dayjs(expires).format('DD.MM.YYYY') },
      t(`${TEXTS}.membershipExpires.message.3`),
    ),
    buttons: [{ label: `${TEXTS}.membershipExpires.show`, run: (actions) => actions.showCompanies() }],
  }),
  [NotificationType.EventInvite]: (event: CalendarEvent, t) => ({
    headline: timeOf(event, t),
    sentence: sentence(
      t(`${TEXTS}.eventInvite.text.1`, { creator: event.creator?.name ?? '' }),
      event,
      t(`${TEXTS}.eventInvite.text.2`),
    ),
    buttons: eventButtons[event.type],
  }),
  [NotificationType.EventCreated]: (event: CalendarEvent, t) => ({
    headline: timeOf(event, t),
    sentence: sentence(
      t(`${TEXTS}.eventCreated.text.1`, { creator: event.creator?.name ?? '' }),
      event,
      t(`${TEXTS}.eventCreated.text.2`),
    ),
  }),
  [NotificationType.EventInviteResponse]: (event: CalendarEvent, t) => ({
    sentence: sentence(
      t(`${TEXTS}.eventInviteResponse.message.1`),
      event,
      t(`${TEXTS}.eventInviteResponse.message.2`),
    ),
  }),
  [NotificationType.PollInvited]: ({ details }: Survey, t) => ({
    sentence: sentence(t(`${TEXTS}.pollInvited.message.1`), details, t(`${TEXTS}.pollInvited.message.2`)),
    buttons: [showPoll],
  }),
  [NotificationType.PollEdited]: ({ details }: Survey, t) => ({
    sentence: sentence(t(`${TEXTS}.pollEdited.message.1`), details, t(`${TEXTS}.pollEdited.message.2`)),
    buttons: [showPoll],
  }),
  [NotificationType.PollAnswered]: ({ details }: Survey, t) => ({
    sentence: sentence(t(`${TEXTS}.pollAnswered.message`), details, '.'),
    buttons: [{ ...showPoll, run: (actions, one) => actions.showPollAnswers(one) }],
  }),
  [NotificationType.PollExistsWhileJoined]: (channel: Chat, t) => ({
    sentence: sentence(
      t(`${TEXTS}.pollExistsWhileJoined.message.1`),
      channel,
      t(`${TEXTS}.pollExistsWhileJoined.message.2`),
    ),
    buttons: [
      { label: `${TEXTS}.pollExistsWhileJoined.show`, run: (actions, one) => actions.showSurveys(one) },
    ],
  }),
};

/** The browser, or the system of the desktop program, from the name by which a client signs in. */
const programOf = (appName: string): string => /-(?:browser|desktop)-([^:]+):/.exec(appName)?.[1] ?? appName;

/** When it starts, also when it ends if that is on another day, and how often it repeats. */
function timeOf(event: CalendarEvent, t: Translate): string {
  const { first, last } = daysOfEvent(event);
  const { start, end } = localTimesOf(event);
  const times = (first.isSame(last) ? [start] : [start, end]).map((time) =>
    calendarDate(time.toDate(), t, event.allDay),
  );
  const span = times.join(' – ') + (event.allDay ? `, ${t('moment.allDay')}` : '');
  return isSeries(event)
    ? `${span} | ${t(`dashboard.calendar.eventForm.repeatOptions.${event.repeat}`)}`
    : span;
}

const withoutContent = [NotificationType.TotpResetted, NotificationType.TotpVerified];

/** A type that this version does not know, or a subject that is gone, leaves a card that can only be deleted. */
export function cardOf({ type, content }: ServerNotification, t: Translate): Card & { title: string } {
  if (!Object.hasOwn(cards, type)) return { title: t(`${TEXTS}.head`), sentence: [] };
  const title = t(`${TEXTS}.${type}.title`);
  if (content || withoutContent.includes(type)) return { title, ...cards[type](content as never, t) };
  const isInvite = type === NotificationType.Invite;
  return { title, sentence: isInvite ? sentence(t(`${TEXTS}.invite.channelRemoved`)) : [] };
}
