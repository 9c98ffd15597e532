import { NgTemplateOutlet } from '@angular/common';
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { TranslatePipe } from '@ngx-translate/core';
import { EMPTY } from 'rxjs';

import type { Chat } from '@core/models/chats/chat';
import { ChatTypeEnum } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { isNarrow } from '@core/services/current-window-width';

import { BaseComponent } from '../base.component';
import { IconComponent } from '../icon/icon.component';
import { ContactGroupNamePipe } from '../text/contact-group-name.pipe';
import { type AvatarTypeEnum, ImgCornerDecorator } from './avatar-enums';
import { ContactListPane, UserVerification } from './avatar-services';
import { decorationFor } from './decorations';
import { OnlineIndicatorComponent } from './online-indicator.component';

/** The picture of a user, a chat or a group, with up to three marks at its corners. */
@Component({
  selector: 'app-profile-image',
  imports: [
    ContactGroupNamePipe,
    IconComponent,
    NgTemplateOutlet,
    OnlineIndicatorComponent,
    RouterLink,
    TranslatePipe,
  ],
  templateUrl: './profile-image.component.html',
  styleUrl: './profile-image.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class]': 'avatarType() || null', '[style.--size.px]': 'sizePx()' },
})
export class ProfileImageComponent extends BaseComponent {
  readonly sizePx = input(30);
  /** In place of the size that fits the mark and the picture. */
  readonly decoratorSizePx = input<number | null>();
  /** Up to three marks; each kind has its own corner. */
  readonly bottomDecoType = input<`${ImgCornerDecorator}`>('none');
  /** The shield of a verified user belongs here. */
  readonly topDecoType = input<`${ImgCornerDecorator}`>('none');
  readonly bottomLeftDecoType = input<`${ImgCornerDecorator}`>('none');
  readonly user = input<User | null>();
  readonly chat = input<Chat | null>();
  /** A mark for a group, where there is neither user nor chat to show. */
  readonly grpConversation = input(false);
  /** Makes the picture a link to the user's profile. */
  readonly showProfileOnClick = input(false);
  readonly avatarType = input<`${AvatarTypeEnum}` | null>();
  readonly typingIndicator = input<boolean | null>();
  readonly decoClicked = output<void>();
  private readonly verification = inject(UserVerification, { optional: true });
  private readonly contactList = inject(ContactListPane, { optional: true });

  protected readonly decorations = computed(() =>
    [this.bottomDecoType(), this.topDecoType(), this.bottomLeftDecoType()]
      .filter((type) => type !== ImgCornerDecorator.None)
      .map((type) => decorationFor(type, this.sizePx(), this.avatarType())),
  );
  protected readonly chatPicture = computed(() => this.chat()?.image || this.chat()?.imgBase64 || undefined);
  protected readonly isConversation = computed(() => this.chat()?.type === ChatTypeEnum.Conversation);
  /** Addresses that gave no picture; the placeholder stands in. */
  protected readonly broken = signal<string | undefined>(undefined);
  /** Belongs to one user: another user starts unverified. */
  protected readonly verified = linkedSignal({ source: () => this.user()?.id, computation: () => false });
  private readonly verifiedUsers = toSignal(this.verification?.changes$ ?? EMPTY);

  constructor() {
    super();
    effect((onCleanup) => {
      this.verifiedUsers();
      const user = this.user();
      if (this.topDecoType() !== ImgCornerDecorator.Shield || !user) return;
      let isCurrent = true;
      onCleanup(() => (isCurrent = false));
      void this.verification?.isVerified(user).then((isVerified) => {
        if (isCurrent) this.verified.set(isVerified);
      });
    });
  }

  protected hideContactList(): void {
    if (isNarrow()) this.contactList?.setShowContactlist(false);
  }
}
