import { ChangeDetectionStrategy, Component, computed, input, output } from '@angular/core';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { ImageChooserComponent } from '@kit/file-input/image-chooser.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { TranslatePipe } from '@ngx-translate/core';

/** A channel's image, with the means to replace or remove it. */
@Component({
  selector: 'app-channel-image',
  imports: [
    IconButtonComponent,
    ImageChooserComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    ProfileImageComponent,
    TranslatePipe,
  ],
  template: `
    <app-profile-image [chat]="channel()" [sizePx]="100" />
    @if (image()) {
      <app-icon-button
        hoverText="dashboard.chats.chatList.createChannelModal.createChannel.image.change"
        icon="camera"
        [appMenu]="menu"
      />
    } @else {
      <app-icon-button
        hoverText="dashboard.chats.chatList.createChannelModal.createChannel.image.add"
        icon="camera"
        (clicked)="chooser.open()"
      />
    }
    <app-menu #menu>
      <app-menu-item (action)="chooser.open()">{{ 'contextMenu.edit' | translate }}</app-menu-item>
      <app-menu-item (action)="imageChange.emit('')">{{ 'contextMenu.delete' | translate }}</app-menu-item>
    </app-menu>
    <app-image-chooser #chooser (onImageCropped)="imageChange.emit($event)" />
  `,
  styles: `
    :host {
      position: relative;
      display: block;
      width: 100px;
      height: 100px;
    }

    app-icon-button {
      position: absolute;
      inset-block-end: -8px;
      inset-inline-end: -12px;
      border-radius: var(--radius-m);
      background: var(--raised);
      box-shadow: var(--shadow-2);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChannelImageComponent {
  /** An address, which may be a data address. */
  readonly image = input('');
  /** The cropped image as a data address, or the empty text for none. */
  readonly imageChange = output<string>();

  protected readonly channel = computed(() =>
    Object.assign(new Chat(), { type: ChatTypeEnum.Channel, image: this.image() }),
  );
}
