/*
 * Follows the active organisation and offers its channels as a signal, asking the server anew at
 * each switch. It must be called in an injection context, which both inject and toSignal need.
 */
import { inject, type Signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ChannelsService } from '@api/channels/channels.service';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { selectActiveCompanyChannels } from '@core/store/chats';
import { selectActiveCompanyId } from '@core/store/companies';
import { Store } from '@ngrx/store';
import { filter, of, startWith, switchMap } from 'rxjs';

/** The user's channels in the active organisation. If the server does not tell, those of the chat list. */
export function injectOwnChannels(): Signal<readonly Chat[]> {
  const store = inject(Store);
  const api = inject(ChannelsService);
  // The empty start value removes the former organisation's channels while the request runs. After
  // a failure the store selection takes over and stays live until the next switch.
  const channelsOf = (companyId: number) =>
    api.channelsSubscripted(companyId).pipe(
      switchMap((answer) =>
        answer instanceof ApiError ? store.select(selectActiveCompanyChannels) : of(answer),
      ),
      startWith([]),
    );
  const companyId$ = store.select(selectActiveCompanyId).pipe(filter((id) => id !== null));
  return toSignal(companyId$.pipe(switchMap(channelsOf)), { initialValue: [] });
}
