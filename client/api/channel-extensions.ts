/*
 * Base class that gives a channel service the requests for webhooks and whiteboard links, and
 * holds which whiteboard is open. The requests go through the inherited `call` and end in a model,
 * a list of models or plain success. Opening and closing a whiteboard sends nothing: it only
 * changes `openCollaboard$`, where null means that none is open.
 */
import { ChannelWebhook, CollaboardLink } from '@core/models/channel-extensions';
import { listOf, model } from '@core/models/reading';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { BehaviorSubject, type Observable } from 'rxjs';
import { success } from './success';

/** What channels are joined with: webhooks that write into them, and whiteboards. */
export abstract class ChannelExtensions extends BaseApiService {
  /** The whiteboard open over the chat. */
  readonly openCollaboard$ = new BehaviorSubject<CollaboardLink | null>(null);

  createWebhook(
    channelId: number,
    name: string,
    template?: string | null,
  ): Observable<ChannelWebhook | ApiError> {
    // `model` reads the webhook and `required` checks the outcome, so the caller gets a webhook or
    // an error.
    return this.call('/channels/createWebhook', { channel_id: channelId, name, template }, (p) =>
      required(model(ChannelWebhook, p.webhook)),
    );
  }

  listWebhooks(channelId: number, limit: number, offset: number): Observable<ChannelWebhook[] | ApiError> {
    return this.call('/channels/listWebhooks', { channel_id: channelId, limit, offset }, (p) =>
      listOf(ChannelWebhook, p.webhooks),
    );
  }

  /**
   * The template comes before the name here, the other way round than in `createWebhook`. Both may
   * be strings, so swapped arguments would still compile.
   */
  editWebhook(
    webhookId: number,
    template: string | null | undefined,
    name: string,
  ): Observable<true | ApiError> {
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

  /**
   * Only the name can be changed; the link stays the one given to `createCollaboard`.
   */
  editCollaboard(linkId: number, name: string): Observable<true | ApiError> {
    return this.call('/collaboard/edit', { collaboard_link_id: linkId, name }, success);
  }

  deleteCollaboard(linkId: number): Observable<true | ApiError> {
    return this.call('/collaboard/delete', { collaboard_link_id: linkId }, success);
  }

  /**
   * Replaces whatever was open, and late subscribers still get the current link.
   */
  openCollaboard(link: CollaboardLink): void {
    this.openCollaboard$.next(link);
  }

  closeCollaboard(): void {
    this.openCollaboard$.next(null);
  }
}
