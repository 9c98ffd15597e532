import { inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { ChannelMembershipChange } from '../events/channel-changes';
import { ChannelSocketService } from '../events/channel-socket.service';

/** For whatever takes text for a chat: it goes with its channel or the membership, but not what was being written there. */
export function returnTextOfGoneChannel(chat: () => Chat | null | undefined, text: () => string): void {
  const messages = inject(GlobalDialogMessageService);
  const { channelDeleted$, membershipChanged$ } = inject(ChannelSocketService);
  const returnText = (id: number, reason: 'channelGone' | 'membershipLost') => {
    const shown = chat();
    if (!shown?.is({ type: ChatTypeEnum.Channel, id }) || !text().trim()) return;
    void messages.showNotice(
      DialogMessageKind.info,
      `dashboard.chats.returnedText.${reason}`,
      'dashboard.chats.returnedText.message',
      { name: shown.name, text: text() },
    );
  };
  channelDeleted$
    .pipe(takeUntilDestroyed())
    .subscribe(({ channelId }) => returnText(channelId, 'channelGone'));
  membershipChanged$.pipe(takeUntilDestroyed()).subscribe(({ channelId, change }) => {
    if (change === ChannelMembershipChange.Lost) returnText(channelId, 'membershipLost');
  });
}
