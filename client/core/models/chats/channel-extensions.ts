import type { ChannelStatisticsJson, ChannelWebhookJson, CollaboardLinkJson } from '@base/protocol/chats';
import { integer, integerOrNone, integerOrZero, listOfValues, modelOf, text, type Json } from '../reading';

export class ChannelStatistics extends modelOf<ChannelStatisticsJson>()({
  numMessagesSentTotal: (sent): number => sent ?? 0,
  numMessagesReadTotal: (sent): number => sent ?? 0,
  numMessagesSentHistorical: (sent) =>
    listOfValues<Json>(sent).map(({ year, month, num_messages }) => ({
      year: year as number,
      month: month as number,
      numMessages: num_messages as number,
    })),
}) {}

/** An address to which outside services post messages for a channel. */
export class ChannelWebhook extends modelOf<ChannelWebhookJson>()({
  id: integerOrZero,
  userId: integer,
  channelId: integer,
  name: text,
  token: text,
  url: text,
  template: text,
  /** unix seconds, as is `deleted` */
  created: integer,
  deleted: integerOrNone,
}) {}

/** A whiteboard that a channel links to. */
export class CollaboardLink extends modelOf<CollaboardLinkJson>()({
  id: integerOrZero,
  channelId: integer,
  link: ['short_link', text],
  name: text,
  createdBy: integer,
}) {}
