/*
 * Renders a button whose menu acts on a broadcast list through the shared BroadcastService. Edit
 * passes on the list given as input and opens the dialog, while Delete just raises a flag in the
 * service. The broadcasts page listens to that flag, asks for confirmation and deletes.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import type { BroadcastList } from '@api/broadcasts/broadcast-list';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { BroadcastService } from './broadcast.service';

/** The button with Edit and Delete for the list on the screen. */
@Component({
  selector: 'app-broadcast-menu',
  imports: [IconButtonComponent, MenuComponent, MenuDirective, MenuItemComponent, TranslatePipe],
  template: `
    <app-icon-button hoverText="label.more" balloonPosition="down" icon="moreVertical" [appMenu]="menu" />
    <app-menu #menu>
      <app-menu-item (action)="service.edit(broadcast())">
        {{ 'dashboard.chats.chatList.broadcasts.list.edit' | translate }}
      </app-menu-item>
      <app-menu-item class="danger" (action)="service.setShowDeleteModal(true)">
        {{ 'dashboard.chats.chatList.broadcasts.list.delete' | translate }}
      </app-menu-item>
    </app-menu>
  `,
  styles: ':host { display: flex; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BroadcastMenuComponent {
  /**
   * Has to be the list selected in the service: Delete passes no list on, and the page deletes the
   * selected one.
   */
  readonly broadcast = input.required<BroadcastList>();
  protected readonly service = inject(BroadcastService);
}
