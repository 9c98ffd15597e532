import type { ChannelWebhookJson } from '../../client/base/protocol/chats';
import type { Store } from '../kernel/store';

/** The messages that come through it appear in its creator's name. */
export type WebhookRecord = Omit<ChannelWebhookJson, 'url' | 'deleted'>;

export function webhookTables(store: Store) {
  const webhooks = store.table<WebhookRecord>('webhooks');
  return {
    webhooks,
    webhooksByChannel: webhooks.index((webhook) => webhook.channel_id),
    webhooksByToken: webhooks.index((webhook) => webhook.token),
  };
}
