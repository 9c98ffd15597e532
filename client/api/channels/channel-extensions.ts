/*
 * Base class that adds webhook and whiteboard requests to a channel service and shares the
 * currently open whiteboard with its subscribers. The two calls whose responses carry webhooks
 * pass `unlogged` to `call` as a fourth argument; the others do without it. Whiteboard links are
 * managed by requests, while the open one is local state that no request here touches.
 */
import { ChannelWebhook, CollaboardLink } from '@core/models/chats/channel-extensions';
import { listOf, model, type Json } from '@core/models/reading';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { BehaviorSubject, type Observable } from 'rxjs';
import { success } from '../success';

/** Whoever knows a webhook's address may write into the channel. */
const unlogged = { log: ['url'] };

/** What channels are joined with: webhooks that write into them, and whiteboards. */
export abstract class ChannelExtensions extends BaseApiService {
  /** The whiteboard open over the chat. */
  readonly openCollaboard$ = new BehaviorSubject<CollaboardLink | null>(null);

  createWebhook(
    channelId: number,
    name: string,
    template?: string | null,
  ): Observable<ChannelWebhook | ApiError> {
    const fields = { channel_id: channelId, name, template };
    // Standing apart from `call`, the reader gets no parameter type from its context, hence the
    // explicit `Json`.
    const read = (p: Json) => required(model(ChannelWebhook, p.webhook));
    return this.call('/channels/createWebhook', fields, read, unlogged);
  }

  listWebhooks(channelId: number, limit: number, offset: number): Observable<ChannelWebhook[] | ApiError> {
    const fields = { channel_id: channelId, limit, offset };
    // This response carries webhooks just as the one for creating does, so it needs the same
    // option. A new method that returns webhooks needs it too.
    return this.call('/channels/listWebhooks', fields, (p) => listOf(ChannelWebhook, p.webhooks), unlogged);
  }

  /**
   * Mind the order: template, then name. `createWebhook` takes the name first.
   */
  editWebhook(
    webhookId: number,
    template: string | null | undefined,
    name: string,
  ): Observable<true | ApiError> {
    // The answer is read as mere success, so a caller that shows the webhook has to update its own
    // copy.
    return this.call('/channels/editWebhook', { webhook_id: webhookId, template, name }, success);
  }

  deleteWebhook(webhookId: number): Observable<true | ApiError> {
    return this.call('/channels/deleteWebhook', { webhook_id: webhookId }, success);
  }

  listCollaboards(channelId: number): Observable<CollaboardLink[] | ApiError> {
    return this.call('/collaboard/list', { channel_id: channelId }, (p) =>
      listOf(CollaboardLink, p.collaboard_links),
    );
  }

  createCollaboard(channelId: number, link: string, name: string): Observable<CollaboardLink | ApiError> {
    return this.call('/collaboard/create', { channel_id: channelId, link, name }, (p) =>
      required(model(CollaboardLink, p.collaboard_link)),
    );
  }

  editCollaboard(linkId: number, name: string): Observable<true | ApiError> {
    return this.call('/collaboard/edit', { collaboard_link_id: linkId, name }, success);
  }

  /**
   * Leaves `openCollaboard$` alone: if the deleted whiteboard is the open one, `closeCollaboard`
   * has to be called as well.
   */
  deleteCollaboard(linkId: number): Observable<true | ApiError> {
    return this.call('/collaboard/delete', { collaboard_link_id: linkId }, success);
  }

  openCollaboard(link: CollaboardLink): void {
    this.openCollaboard$.next(link);
  }

  /**
   * Null is also the initial value, so closing when nothing is open does no harm, though
   * subscribers are notified again.
   */
  closeCollaboard(): void {
    this.openCollaboard$.next(null);
  }
}
