import type { ChannelStatisticsJson, ChannelWebhookJson, CollaboardLinkJson } from '@base/protocol/chats';
import { integer, integerOr, listOfValues, text, type Json, type Loose } from '../reading';

export class ChannelStatistics {
  numMessagesSentTotal = 0;
  numMessagesReadTotal = 0;
  numMessagesSentHistorical: { year: number; month: number; numMessages: number }[] = [];

  deserialize(json: Loose<ChannelStatisticsJson>): this {
    if (!json) return this;
    this.numMessagesSentTotal = json.num_messages_sent_total ?? 0;
    this.numMessagesReadTotal = json.num_messages_read_total ?? 0;
    this.numMessagesSentHistorical = listOfValues<Json>(json.num_messages_sent_historical).map(
      ({ year, month, num_messages }) => ({ year, month, numMessages: num_messages }),
    );
    return this;
  }
}

/** An address to which outside services post messages for a channel. */
export class ChannelWebhook {
  id = 0;
  userId: number | null = null;
  channelId: number | null = null;
  name = '';
  token = '';
  url = '';
  template = '';
  /** unix seconds, as is `deleted` */
  created: number | null = null;
  deleted: number | null = null;

  deserialize(json: Loose<ChannelWebhookJson>): this {
    if (!json) return this;
    this.id = integerOr(json.id, 0);
    this.userId = integer(json.user_id);
    this.channelId = integer(json.channel_id);
    this.name = text(json.name);
    this.token = text(json.token);
    this.url = text(json.url);
    this.template = text(json.template);
    this.created = integer(json.created);
    this.deleted = integerOr(json.deleted, null);
    return this;
  }
}

/** A whiteboard that a channel links to. */
export class CollaboardLink {
  id = 0;
  channelId: number | null = null;
  link = '';
  name = '';
  createdBy: number | null = null;

  deserialize(json: Loose<CollaboardLinkJson>): this {
    if (!json) return this;
    this.id = integerOr(json.id, 0);
    this.channelId = integer(json.channel_id);
    this.link = text(json.short_link);
    this.name = text(json.name);
    this.createdBy = integer(json.created_by);
    return this;
  }
}
