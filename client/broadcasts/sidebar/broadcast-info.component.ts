/*
 * Shows the name and recipient count of one list in a side panel, with the menu for that list in
 * its title. It has no state of its own: the back button and the members row each set the sidebar
 * mode in BroadcastService, Hidden or Members, and the panel changes as that mode is acted on.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import type { BroadcastList } from '@api/broadcasts/broadcast-list';
import { IconComponent } from '@kit/icon/icon.component';
import { ListItemComponent } from '@kit/lists/list-item.component';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { TranslatePipe } from '@ngx-translate/core';
import { BroadcastMenuComponent } from '../broadcast-menu.component';
import { BroadcastInfoTypeEnum, BroadcastService } from '../broadcast.service';

/**
 * The count is turned into text in the template, so membersCount must be present. The heading is
 * cut after two lines, which is why the full name is also its title. With display: contents the
 * host makes no box, and the aside takes part directly in the layout around it.
 */
@Component({
  selector: 'app-broadcast-info',
  imports: [
    AsideComponent,
    AsideTitleComponent,
    BroadcastMenuComponent,
    IconComponent,
    ListItemComponent,
    TranslatePipe,
  ],
  template: `
    @let heading = 'dashboard.chats.chatList.broadcasts.sidebar.info' | translate;
    <app-aside role="region" [attr.aria-label]="heading">
      <app-aside-title
        [showBackButton]="true"
        [enableClose]="false"
        (onBack)="service.setSidebarMode(modes.Hidden)"
      >
        {{ heading }}
        <app-broadcast-menu withIcon="yes" [broadcast]="broadcast()" />
      </app-aside-title>
      <div class="tile"><app-icon icon="broadcast" /></div>
      <h3 dir="auto" [title]="broadcast().name">{{ broadcast().name }}</h3>
      <app-list-item
        [title]="'dashboard.chats.chatList.broadcasts.sidebar.members' | translate"
        icon="group"
        [value]="broadcast().membersCount.toString()"
        [hasAction]="true"
        (click)="service.setSidebarMode(modes.Members)"
      />
    </app-aside>
  `,
  styles: `
    :host {
      display: contents;
    }

    .tile {
      display: grid;
      place-items: center;
      width: 80px;
      height: 80px;
      margin: var(--space-6) auto var(--space-3);
      border-radius: var(--radius-xl);
      background: var(--chosen);
    }

    .tile > app-icon {
      width: 40px;
      height: 40px;
    }

    h3 {
      display: -webkit-box;
      margin: 0 var(--space-4) var(--space-4);
      overflow: hidden;
      overflow-wrap: anywhere;
      font: var(--type-title);
      text-align: center;
      -webkit-box-orient: vertical;
      -webkit-line-clamp: 2;
    }

    app-list-item {
      margin-inline: var(--space-2);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BroadcastInfoComponent {
  readonly broadcast = input.required<BroadcastList>();
  protected readonly service = inject(BroadcastService);

  /**
   * Templates can reach members of the class but not imports, so the enum is held here.
   */
  protected readonly modes = BroadcastInfoTypeEnum;
}
