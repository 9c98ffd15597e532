/*
 * Lays out avatars side by side in their variants: single profile images at several sizes, then
 * rows of people. The template does the work, while the class hands it the shared samples and one
 * user derived from them. Each profile image gets its subject from one source: a user, a chat or
 * the group flag. The rows take the full list of users or its first three.
 */
import { ChangeDetectionStrategy, Component } from '@angular/core';

import { AvatarWrapperComponent } from '../avatar/avatar-wrapper.component';
import { ProfileImageComponent } from '../avatar/profile-image.component';
import { GallerySectionComponent } from './gallery-section.component';
import { sampleChats, sampleUsers } from './samples';

@Component({
  selector: 'app-gallery-people',
  imports: [AvatarWrapperComponent, GallerySectionComponent, ProfileImageComponent],
  template: `
    <app-gallery-section name="People and chats">
      @for (size of [30, 40, 100]; track size) {
        <app-profile-image
          [sizePx]="size"
          [user]="users[0]"
          bottomDecoType="online_status"
          topDecoType="verification_shield"
          [showProfileOnClick]="true"
        />
      }
      <app-profile-image [sizePx]="40" [user]="users[1]" [typingIndicator]="true" />
      <app-profile-image [sizePx]="40" [user]="unknown" />
      <app-profile-image [sizePx]="40" [grpConversation]="true" />
      <app-profile-image [sizePx]="30" [chat]="chats.channel" />
      <app-profile-image [sizePx]="30" [chat]="chats.contactGroup" />
      <app-profile-image [sizePx]="40" [chat]="chats.group" />
      <app-profile-image
        [sizePx]="100"
        [chat]="chats.channel"
        avatarType="avatar-large"
        bottomDecoType="camera"
        bottomLeftDecoType="federation"
      />
    </app-gallery-section>
    <app-gallery-section name="Rows of people">
      <app-avatar-wrapper [items]="users" />
      <app-avatar-wrapper [items]="users.slice(0, 3)" />
      <app-avatar-wrapper [items]="users" [closable]="true" />
    </app-gallery-section>
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PeopleSectionComponent {
  protected readonly users = sampleUsers;
  protected readonly chats = sampleChats;
  /**
   * The first sample user is the prototype here, so the name and other fields are read through to
   * it. The id and image set on the new object hide the inherited ones and leave the shared sample
   * as it was, which the other images still use.
   */
  protected readonly unknown = Object.assign(Object.create(sampleUsers[0]), { id: 99, image: '' });
}
