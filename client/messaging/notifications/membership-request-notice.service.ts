import { Injectable, inject } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { Chat } from '@core/models/chats/chat';
import { TranslateService } from '@ngx-translate/core';
import { ChannelMembershipRequestChange } from '../events/channel-changes';
import { ChannelSocketService } from '../events/channel-socket.service';
import { PushService } from './push.service';

/** From its creation on, announces on the desktop that somebody asks to join a channel. */
@Injectable({ providedIn: 'root' })
export class MembershipRequestNoticeService {
  private readonly channels = inject(ChannelsService);
  private readonly push = inject(PushService);
  private readonly translate = inject(TranslateService);

  constructor() {
    inject(ChannelSocketService).membershipRequestChanged$.subscribe((event) => {
      if (event.change !== ChannelMembershipRequestChange.Created) return;
      this.channels.infos(event.channelId).subscribe((channel) => {
        if (!(channel instanceof Chat)) return;
        const text = (key: string) => this.translate.instant(key, { channel: channel.name }) as string;
        const title = text('pushNotification.membershipRequest.title');
        this.push.emit(title, text('pushNotification.membershipRequest'), channel.image, event);
      });
    });
  }
}
