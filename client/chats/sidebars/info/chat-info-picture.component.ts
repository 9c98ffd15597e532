import { ChangeDetectionStrategy, Component, inject, input, signal } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { ImgCornerDecorator } from '@kit/avatar/avatar-enums';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { ImagePickerComponent } from '@kit/file-input/image-picker.component';
import { ChatService } from '@messaging/chats/chat.service';
import { ChatPictureComponent } from '../../conversations/list/chat-picture.component';

/** The large picture of a chat, which a channel's managers can replace. */
@Component({
  selector: 'app-chat-info-picture',
  imports: [ChatPictureComponent, ImagePickerComponent, ProfileImageComponent],
  template: `
    @if (chat().membership.mayManage) {
      <app-profile-image
        [chat]="chat()"
        [sizePx]="100"
        [bottomDecoType]="marks.Camera"
        [bottomLeftDecoType]="chat().federated ? marks.Federation : marks.None"
        (decoClicked)="field.click()"
      />
      <input
        #field
        type="file"
        hidden
        accept="image/png,image/x-png,image/jpeg,image/gif,image/svg+xml"
        (change)="imageChangedEvent.set(field.files?.length ? $event : null)"
      />
      @defer (when imageChangedEvent()) {
        @if (imageChangedEvent(); as event) {
          <app-image-picker
            [imageChangedEvent]="event"
            (onImageCropped)="saveImage($event)"
            (close)="cancelImageChange(field)"
          />
        }
      }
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

  protected readonly marks = ImgCornerDecorator;
  protected readonly imageChangedEvent = signal<Event | null>(null);

  protected saveImage(image: string): void {
    this.channels.setImage(this.chat().id, image).subscribe((saved) => {
      if (saved instanceof ApiError) this.channels.showSetImgErrorModal(saved);
      else this.chats.changeChat(saved, () => ({ image: saved.image }));
    });
  }

  /** The field is emptied, or the same file could not be picked again. */
  protected cancelImageChange(field: HTMLInputElement): void {
    field.value = '';
    this.imageChangedEvent.set(null);
  }
}
