/*
 * Gathers what the sidebar shows about the selected message. The message comes from the shared
 * selection service, not from an input, so the panel follows a new selection by itself; the place,
 * the chat and the encryption rows are computed from it. The seen count is fetched by
 * seenCountOfSelected and read from the store. Broadcasts use the same panel, but without a chat
 * or a location row, and open their previews another way.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { FileViewService } from '@files/entries/file-view';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { ListItemComponent, ListItemValueComponent } from '@kit/lists/list-item.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { coordinatesOf } from '@widgets/maps/coordinates';
import { MapboxMarkerComponent } from '@widgets/maps/mapbox-marker.component';
import { MapboxComponent } from '@widgets/maps/mapbox.component';
import { MessageSelectionService } from '../actions/message-selection.service';
import { MessageBubbleComponent } from '../bubble/message-bubble.component';
import { mayResend } from '../bubble/message-content';
import { personAt } from '../locations/person-at';
import { seenCountOfSelected } from './seen-count';

/** The right sidebar's panel about the selected message: when it was sent, what is encrypted, who read and liked it. */
@Component({
  selector: 'app-message-info',
  imports: [
    AlertComponent,
    AsideComponent,
    AsideTitleComponent,
    FormatDatePipe,
    ListItemComponent,
    ListItemValueComponent,
    MapboxComponent,
    MapboxMarkerComponent,
    MessageBubbleComponent,
    ProfileImageComponent,
    TranslatePipe,
  ],
  templateUrl: './message-info.component.html',
  styleUrl: './message-info.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MessageInfoComponent {
  readonly chat = input<Chat | null>(null);
  readonly isBroadcast = input(false);
  readonly onClose = output<void>();
  protected readonly selection = inject(MessageSelectionService);
  private readonly viewer = inject(FileViewService);

  /**
   * This and the next two fields hand imported values to the template, which can reach only
   * members of the class.
   */
  protected readonly panels = ActiveSidebarTypeEnum;
  protected readonly personAt = personAt;
  protected readonly mayResend = mayResend;
  protected readonly message = this.selection.message;
  /**
   * Besides returning the signal, the call sets up an effect that requests the count, so it has to
   * run in an injection context such as this initialiser.
   */
  protected readonly messageSeenCount = seenCountOfSelected();
  protected readonly place = computed(() => coordinatesOf(this.message()?.location));
  /** A search hit may belong to another chat than the open one, a broadcast belongs to none. */
  protected readonly messageChat = computed(() =>
    this.isBroadcast() ? null : (this.message()?.chat ?? this.chat()),
  );
  /**
   * One row for each kind of content the message has. A message with text and two files but no
   * location gives two rows, as the first file stands for all of them and the empty location is
   * filtered out.
   */
  protected readonly parts = computed(() => {
    // Without a selection the empty object leaves each part undefined, and the result is an empty
    // array.
    const { text, encrypted, files, location } = this.message() ?? {};
    return [
      {
        icon: IconBaseEnum.Chat,
        label: 'dashboard.chats.sidebar.chatInfo.encryType.message',
        part: text ? { encrypted } : null,
      },
      {
        icon: IconBaseEnum.FileText,
        label: 'dashboard.chats.sidebar.chatInfo.encryType.file',
        part: files?.at(0),
      },
      {
        icon: IconBaseEnum.LocationPin,
        label: 'dashboard.chats.sidebar.chatInfo.encryType.location',
        part: this.isBroadcast() ? null : location,
      },
    ].filter(({ part }) => part);
  });

  /**
   * A broadcast has no chat to open the viewer for, so its message goes out on the selection
   * service's stream instead.
   */
  protected openPreview(message: Message): void {
    if (this.isBroadcast()) this.selection.broadcastPreviews$.next(message);
    else this.viewer.openViewerForChat(message, this.messageChat());
  }
}
