import { type Signal, computed, effect, inject, untracked } from '@angular/core';
import { MessageService } from '@api/messages/message.service';
import { ApiError } from '@core/request/api-error';
import { SetSelectedMsgReadCountAction, selectSelectedMsgReadCount } from '@core/store/message-panels';
import { Store } from '@ngrx/store';
import { MessageSelectionService } from '../actions/message-selection.service';

/**
 * How many people have read the selected message: asked for each new selection and once its first reader is known, and
 * 0 after a failure.
 */
export function seenCountOfSelected(): Signal<number> {
  const store = inject(Store);
  const messages = inject(MessageService);
  const { message } = inject(MessageSelectionService);
  const id = computed(() => message()?.id);
  const isRead = computed(() => message()?.seenByOthers);
  effect((onCleanup) => {
    const messageId = id();
    isRead();
    if (!messageId) return;
    const request = untracked(() =>
      messages
        .getMessageSeenCount(messageId)
        .subscribe((count) =>
          store.dispatch(new SetSelectedMsgReadCountAction(count instanceof ApiError ? 0 : count)),
        ),
    );
    onCleanup(() => request.unsubscribe());
  });
  return store.selectSignal(selectSelectedMsgReadCount);
}
