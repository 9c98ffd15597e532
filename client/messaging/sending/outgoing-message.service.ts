import { Injectable, computed, inject } from '@angular/core';
import { GeoLocationService } from '@api/account/geo-location.service';
import { type ComponentLog, LOG } from '@core/logging/log';
import type { Chat } from '@core/models/chats/chat';
import type { GeoLocation, Message } from '@core/models/chats/message';
import type { CloudFile } from '@core/models/files/cloud-file';
import { ApiError } from '@core/request/api-error';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectSendLocation } from '@core/store/send-location';
import { selectUserInfo } from '@core/store/user-info';
import { Store } from '@ngrx/store';
import { distinctUntilChanged, of, switchMap } from 'rxjs';
import { type OutgoingMessageDetails, makeOutgoingMessage } from './outgoing-message';

/** Makes the user's messages, with their position if they have chosen to send it. */
@Injectable({ providedIn: 'root' })
export class OutgoingMessageService {
  private readonly session = inject(TolvarinService);
  private readonly places = inject(GeoLocationService);
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;
  private readonly user = inject(Store).selectSignal(selectUserInfo);

  /** An organisation can forbid phones to send positions. */
  readonly mayLocate = computed(() => !this.isMobile || this.user().settings?.device_gps !== 'off');

  /** Null unless the user sends it with each message. */
  private location: GeoLocation | null = null;

  constructor() {
    inject(Store)
      .select(selectSendLocation)
      .pipe(
        distinctUntilChanged(),
        switchMap((sends) => (sends ? this.places.getLocation() : of(null))),
      )
      .subscribe((location) => (this.location = location instanceof ApiError ? null : location));
  }

  createMessage(
    text: string | null | undefined,
    file?: CloudFile | null,
    chat?: Chat | null,
    details: OutgoingMessageDetails = {},
  ): Message {
    const location = details.location ?? (this.mayLocate() ? this.location : null);
    return makeOutgoingMessage(this.session.userInfo, text, file, chat, { ...details, location });
  }

  @LOG('OutgoingMessageService')
  async getLog(): Promise<ComponentLog> {
    return { location: !!this.location };
  }
}
