/*
 * Shows a chat's large picture and lets a user whose membership has `mayManage` replace it. A
 * click on the camera decoration puts the shown chat into `edited` and opens the chooser, which
 * holds `saveImage` as its store callback. `saveImage` sends the image through ChannelsService and
 * hands the outcome to ChatService, so `edited` must be set before the chooser calls back.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { ImageChooserComponent } from '@kit/file-input/image-chooser.component';
import { ChatService } from '@messaging/chats/chat.service';
import { firstValueFrom } from 'rxjs';
import { ChatPictureComponent } from '../../conversations/list/chat-picture.component';

/** The large picture of a chat, which a channel's managers can replace. */
@Component({
  selector: 'app-chat-info-picture',
  imports: [ChatPictureComponent, ImageChooserComponent, ProfileImageComponent],
  template: `
    @if (chat().membership.mayManage) {
      <app-profile-image
        [chat]="chat()"
        [sizePx]="100"
        bottomDecoType="camera"
        [bottomLeftDecoType]="chat().federated ? 'federation' : 'none'"
        (decoClicked)="edited = chat(); chooser.open()"
      />
      <app-image-chooser #chooser [store]="saveImage" />
    } @else {
      <app-chat-picture [chat]="chat()" [size]="100" [showsFederation]="true" />
    }
  `,
  styles: ':host { display: flex; justify-content: center; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatInfoPictureComponent {
  readonly chat = input.required<Chat>();
  private readonly channels = inject(ChannelsService);
  private readonly chats = inject(ChatService);

  /** Another chat may be opened while the picture is being chosen. */
  protected edited?: Chat;

  /**
   * An arrow function in a field, because the template passes it on as a bare value and `this`
   * must still be the component when it is called. Undefined stands for success.
   */
  protected readonly saveImage = async (image: string): Promise<string | undefined> => {
    const saved = await firstValueFrom(this.channels.setImage(this.edited!, image));
    // A failure arrives here as a value, so it has to be ruled out before `saved` is used as a
    // chat.
    if (saved instanceof ApiError) return this.channels.reasonForNoImage(saved);
    this.chats.changeChat(saved, () => ({ image: saved.image }));
    return undefined;
  };
}
