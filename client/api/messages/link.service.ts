import { Injectable } from '@angular/core';
import { LinkPreview } from '@core/models/chats/message';
import { model } from '@core/models/reading';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';

/** The log holds nothing of what people write, so neither the addresses in it nor what stands behind them. */
const unlogged = { log: false };

@Injectable({ providedIn: 'root' })
export class LinkService extends BaseApiService {
  /** What the server finds behind a link; null when there is nothing to show. */
  crawl(link: string): Observable<LinkPreview | null | ApiError> {
    return this.call('/link/details', { link }, (p) => model(LinkPreview, p.details), unlogged);
  }

  /** The shortened address. */
  short(link: string): Observable<string | ApiError> {
    return this.call('/link/short', { link }, (p) => required<string>(p.short), unlogged);
  }
}
