/*
 * Ties the webhook tables, the raw route for incoming posts and the demo data into one domain;
 * importing './paths' registers the calls that manage webhooks.
 */
import type { Domain } from '../kernel/domain';
import { randomToken } from '../people/create';
import { unixNow } from '../kernel/clock';
import { WEBHOOK_PATH, receiveMessage } from './receive';
import { webhookTables } from './tables';
import './paths';

declare module '../kernel/state' {
  interface State extends ReturnType<typeof webhookTables> {}
}

export const domain: Domain = {
  tables: webhookTables,
  routes: [{ method: 'POST', path: WEBHOOK_PATH, answer: receiveMessage }],
  demo({ state, userIds }) {
    // The channel and the user must exist before this runs.
    const channel = state.channels.find(({ name }) => name === 'storm-desk')!;
    state.webhooks.add({
      channel_id: channel.id,
      user_id: userIds.get('lene')!,
      name: 'Weather station North Pier',
      token: randomToken(40),
      template: null,
      created: unixNow(),
    });
  },
};
