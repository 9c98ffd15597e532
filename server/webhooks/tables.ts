import type { Store } from '../kernel/store';

/** An address to which other systems post messages for a channel. */
export interface WebhookRecord {
  id: number;
  channel_id: number;
  /** Its creator, in whose name the messages appear. */
  user_id: number;
  name: string;
  /** The secret part of the address. */
  token: string;
  template: string | null;
  created: number;
}

export function webhookTables(store: Store) {
  const webhooks = store.table<WebhookRecord>('webhooks');
  return {
    webhooks,
    webhooksByChannel: webhooks.index((webhook) => webhook.channel_id),
    webhooksByToken: webhooks.index((webhook) => webhook.token),
  };
}
