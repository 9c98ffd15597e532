/*
 * Lets the managers of a channel list, create, edit and delete its webhooks. Each call first
 * passes requireKeeper, either directly with a channel ID or through requireWebhook, which finds
 * the channel by the webhook. Only then does it touch the table, and what it returns of a webhook
 * goes through webhookView.
 */
import type { ChannelWebhookJson } from '../../client/base/protocol/chats';
import { requireManager } from '../chats/access';
import { integer, optional, shortText, text } from '../kernel/fields';
import { page } from '../kernel/listing';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { requireName } from '../channels/names';
import { requireTool } from '../marketplace/access';
import { randomToken } from '../people/create';
import { requirePermission } from '../company/access';
import { unixNow } from '../kernel/clock';
import { WEBHOOK_PATH } from './receive';
import type { WebhookRecord } from './tables';

/**
 * The address is put together for each answer from the origin of the call, the path and the token;
 * the table stores only the token.
 */
const webhookView = ({ origin }: Call, webhook: Readonly<WebhookRecord>): ChannelWebhookJson => ({
  ...webhook,
  url: origin + WEBHOOK_PATH + webhook.token,
  deleted: null,
});

/** Reading needs the same rights as writing: whoever knows an address can post to it. */
function requireKeeper(call: Call, channelId: number): void {
  // All three must hold: managing the channel, the company's permission, and the tool being
  // available to the company.
  const { chat } = requireManager(call, channelId);
  requirePermission(call, chat.company_id, 'create_webhooks');
  requireTool(call.state, chat.company_id, 'webhooks');
}

/**
 * An unknown ID is refused as a lack of access, not as a missing webhook.
 */
function requireWebhook(call: Call, id: number): Readonly<WebhookRecord> {
  const webhook = call.state.webhooks.get(id) ?? refuse('no_permission', 'You have no access to this chat');
  requireKeeper(call, webhook.channel_id);
  return webhook;
}

path(
  '/channels/listWebhooks',
  { channel_id: integer, limit: integer, offset: integer },
  (call, { channel_id, limit, offset }) => {
    requireKeeper(call, channel_id);
    const webhooks = page(call.state.webhooksByChannel.get(channel_id), offset, limit);
    return { webhooks: webhooks.map((webhook) => webhookView(call, webhook)) };
  },
);

path(
  '/channels/createWebhook',
  { channel_id: integer, name: shortText, template: optional(text) },
  (call, { channel_id, name, template = null }) => {
    requireKeeper(call, channel_id);
    // The creator matters later: posts appear in his name and are accepted only while he may write
    // in the channel.
    const webhook = call.state.webhooks.add({
      channel_id,
      user_id: call.user.id,
      name: requireName(name),
      token: randomToken(40),
      template,
      created: unixNow(),
    });
    return { webhook: webhookView(call, webhook) };
  },
);

path(
  '/channels/editWebhook',
  { webhook_id: integer, template: optional(text), name: shortText },
  (call, { webhook_id, template, name }) => {
    const webhook = requireWebhook(call, webhook_id);
    // Without a template the stored one stays. An empty text is not nullish, so it does replace
    // it.
    const changes = { name: requireName(name), template: template ?? webhook.template };
    call.state.webhooks.update(webhook, changes);
    return { success: true };
  },
);

path('/channels/deleteWebhook', { webhook_id: integer }, (call, { webhook_id }) => {
  // The check runs first, as the argument, so a refusal deletes nothing.
  call.state.webhooks.delete(requireWebhook(call, webhook_id).id);
  return { success: true };
});
