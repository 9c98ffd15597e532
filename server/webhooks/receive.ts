/*
 * Answers posts from outside, which carry no session: the token in the path names the webhook, and
 * the webhook names the user in whose name the text appears. The body is read and decoded first,
 * then the webhook, its creator's rights, the size and the text are checked in this order. An
 * accepted text becomes a message, goes to the readers who are online and is flushed to the store
 * before the sender hears of success.
 */
import type { IncomingMessage } from 'node:http';
import { findOwnChat, readersOf } from '../chats/access';
import { addMessage } from '../chats/messages';
import { placeOf, type ChannelRecord } from '../chats/tables';
import { mayWrite, messageView, viewerOf } from '../chats/views';
import type { RawRequest } from '../kernel/domain';
import { respond, type Api } from '../kernel/http';
import { hasTool } from '../marketplace/access';

export const WEBHOOK_PATH = '/webhooks/';
const MAX_BYTES = 64 * 1024;

/** Puts a posted text into the webhook's channel. The address is a secret, so nothing here is logged. */
export async function receiveMessage(api: Api, { path, request, response }: RawRequest): Promise<void> {
  const { state, push } = api;
  const answer = (status: number, body: object) =>
    respond(response, status, 'application/json', JSON.stringify(body));
  const body = await readBody(request);
  const webhook = state.webhooksByToken.first(path.slice(WEBHOOK_PATH.length));
  if (!webhook) return answer(404, { error: 'There is no such webhook' });
  // The creator's rights are looked up at each post, so a webhook falls silent once he leaves the
  // channel or may not write there.
  const own = findOwnChat({ state, user: { id: webhook.user_id } }, placeOf('channel', webhook.channel_id));
  const channel = own?.chat as ChannelRecord;
  if (!own || !mayWrite(channel, own.member) || !hasTool(state, channel.company_id, 'webhooks'))
    return answer(403, { error: 'This webhook may no longer write into its channel' });
  if (body === null) return answer(413, { error: 'The request is too large' });
  const text = readText(body);
  if (!text) return answer(400, { error: 'Expected JSON such as {"text": "Hello"}' });

  const message = addMessage(state, channel, webhook.user_id, {
    text,
    webhook: { id: webhook.id, name: webhook.name },
  });
  // Each reader gets a view made for him. The creator gets a sync instead of a notification, since
  // the message counts as his own.
  for (const id of readersOf(state, channel).filter((reader) => push.isOnline(reader))) {
    const view = messageView(viewerOf(api, id), message);
    if (id === webhook.user_id) push.notify([id], 'message_sync', view);
    else push.notify([id], 'notification', { message: view });
  }
  await api.store.flush();
  answer(200, { success: true });
}

/** Null if it is too large. */
async function readBody(request: IncomingMessage): Promise<string | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    // Exactly 65,536 bytes still pass. Beyond that the chunks are read but not kept, so memory
    // stays bounded.
    if (size <= MAX_BYTES) chunks.push(chunk);
  }
  const charset = /charset="?([\w-]+)/i.exec(request.headers['content-type'] ?? '')?.[1];
  // Decoded only as a whole, because a character may be split between two chunks.
  return size > MAX_BYTES ? null : decode(Buffer.concat(chunks), charset);
}

/** JSON is UTF-8, but some scripting languages post Latin letters as Windows writes them, often without saying so. */
function decode(bytes: Buffer, charset = 'windows-1252'): string {
  // In "Föhn" the single byte F6 is not valid UTF-8, so the fatal decoder throws and the second
  // encoding gets its turn. An unknown charset name throws as well, which leads to the empty text.
  for (const encoding of ['utf-8', charset]) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(bytes);
    } catch {
      // The next one may fit.
    }
  }
  return '';
}

function readText(body: string): string {
  try {
    // A body of null parses but cannot be destructured; that error ends in the catch too.
    const { text } = JSON.parse(body) as { text?: unknown };
    return typeof text === 'string' ? text.trim() : '';
  } catch {
    return '';
  }
}
