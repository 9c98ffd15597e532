/*
 * Draws one recipient with picture and name and, where allowed, a menu for removing them. It
 * deletes nothing itself: the menu entry emits the user, and the parent carries out the removal
 * and reports its progress through isBusy.
 */
import { ChangeDetectionStrategy, Component, computed, input, output } from '@angular/core';
import type { User } from '@core/models/people/user';
import { injectNames } from '@core/session/names';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * The context menu and the button depend on the same canDelete, so without that right neither way
 * leads to the menu. While isBusy is set the menu still opens, but its entry is disabled, which
 * prevents a second removal during the first.
 */
@Component({
  selector: 'app-broadcast-member',
  imports: [
    IconButtonComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    ProfileImageComponent,
    TranslatePipe,
  ],
  template: `
    <div class="row" [contextMenu]="canDelete() ? menu : null">
      <app-profile-image [user]="member()" [sizePx]="42" bottomDecoType="online_status" />
      <div class="name cut" [title]="name()">
        <bdi>{{ name() }}</bdi>
      </div>
      @if (canDelete()) {
        <app-icon-button hoverText="label.more" icon="moreVertical" [appMenu]="menu" />
      }
    </div>
    <app-menu #menu>
      <app-menu-item [disabled]="isBusy()" (action)="onDeleteUser.emit(member())">
        {{ 'dashboard.chats.sidebar.chatInfo.removeMember' | translate }}
      </app-menu-item>
    </app-menu>
  `,
  styles: `
    .row {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      height: 56px;
      padding-inline-start: var(--space-2);
      border-radius: var(--radius-m);
      --under: var(--sheet);
    }

    .row:hover {
      background: var(--hover);
    }

    .name {
      flex: 1;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BroadcastMemberComponent {
  readonly member = input.required<User>();
  /**
   * False unless the parent says otherwise, so a forgotten binding gives a row without removal.
   */
  readonly canDelete = input(false);
  /** A removal from the list is under way. */
  readonly isBusy = input(false);
  readonly onDeleteUser = output<User>();
  private readonly names = injectNames();

  /**
   * Follows the input, so a row that is given another user shows the new name in both text and
   * tooltip.
   */
  protected readonly name = computed(() => this.names.nameOf(this.member()));
}
