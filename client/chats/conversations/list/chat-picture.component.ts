import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { ImgCornerDecorator } from '@kit/avatar/avatar-enums';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { TypingMembersService } from '@messaging/chats/typing-members.service';

/** The picture of a chat: the other one's face, a mark for a group, or the channel's tile. */
@Component({
  selector: 'app-chat-picture',
  imports: [ProfileImageComponent],
  template: `
    @if (chat().partner; as partner) {
      <app-profile-image
        [user]="partner"
        [sizePx]="size()"
        [showProfileOnClick]="opensProfile()"
        [typingIndicator]="isTyping()"
        bottomDecoType="online_status"
        topDecoType="verification_shield"
        [bottomLeftDecoType]="federation()"
      />
    } @else if (isConversation()) {
      <app-profile-image [grpConversation]="true" [sizePx]="size()" [bottomLeftDecoType]="federation()" />
    } @else {
      <app-profile-image [chat]="chat()" [sizePx]="size()" [bottomLeftDecoType]="federation()" />
    }
  `,
  styles: ':host { display: block; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatPictureComponent {
  readonly chat = input.required<Chat>();
  readonly size = input(30);
  readonly showsTyping = input(false);
  /** The other person's face is a link to their profile. */
  readonly opensProfile = input(false);
  readonly showsFederation = input(false);
  private readonly typing = inject(TypingMembersService);

  protected readonly isConversation = computed(() => this.chat().type === ChatTypeEnum.Conversation);
  /** Read here, so that a sign of typing draws this picture again and not the list around it. */
  protected readonly isTyping = computed(() => this.showsTyping() && this.typing.isTypedIn(this.chat()));
  protected readonly federation = computed(() =>
    this.showsFederation() && this.chat().federated ? ImgCornerDecorator.Federation : ImgCornerDecorator.None,
  );
}
