/*
 * Shows the name and the number of members of a broadcast list above its conversation, with
 * buttons for the info panel and the menu. The list comes in as an input, while the state of the
 * panel is read from BroadcastService and written back to it. A narrow window also gets a back
 * button, which asks the pane service for the lists.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { BroadcastList } from '@api/broadcasts/broadcast-list';
import { isNarrow } from '@core/services/current-window-width';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { TranslatePipe } from '@ngx-translate/core';
import { BroadcastMenuComponent } from '../broadcast-menu.component';
import { BroadcastInfoTypeEnum, BroadcastService } from '../broadcast.service';

/**
 * The info button closes the panel just when it shows Info: from Members it switches to Info,
 * although it looks selected in both modes. A count of 0 takes the plural text, and bdi keeps the
 * writing direction of a name from disturbing the text around it.
 */
@Component({
  selector: 'app-broadcast-head',
  imports: [BroadcastMenuComponent, IconButtonComponent, IconComponent, TranslatePipe],
  template: `
    @let list = broadcast();
    @if (isNarrow()) {
      <app-icon-button
        hoverText="label.back"
        icon="thinArrowLeft"
        (click)="$event.stopPropagation()"
        (clicked)="showLists()"
      />
    }
    <div class="head-mark"><app-icon icon="broadcast" /></div>
    <div class="what">
      <h2 class="cut" [title]="list.name">
        <bdi>{{ list.name }}</bdi>
      </h2>
      <p>
        {{ list.membersCount }}
        {{
          (list.membersCount === 1
            ? 'dashboard.chats.chatList.broadcasts-members.singular'
            : 'dashboard.chats.chatList.broadcasts-members.multiple'
          ) | translate
        }}
      </p>
    </div>
    <app-icon-button
      hoverText="dashboard.chats.chatList.broadcasts.sidebar.info"
      balloonPosition="down"
      icon="info"
      [iconBtnIsSelected]="mode() !== modes.Hidden"
      (clicked)="service.setSidebarMode(mode() === modes.Info ? modes.Hidden : modes.Info)"
    />
    <app-broadcast-menu [broadcast]="list" />
  `,
  styles: `
    :host {
      flex: none;
      display: flex;
      align-items: center;
      height: 60px;
      padding-inline: var(--space-2);
      border-block-end: 1px solid var(--line);
    }

    .head-mark {
      margin-inline: var(--space-2);
    }

    .what {
      flex: 1;
      min-width: 0;
    }

    h2 {
      font: var(--type-heading);
      line-height: 1.25rem;
    }

    p {
      color: var(--text-faint);
      font: var(--type-note);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BroadcastHeadComponent {
  readonly broadcast = input.required<BroadcastList>();
  protected readonly service = inject(BroadcastService);
  private readonly panes = inject(ResponsiveWebAppService);
  protected readonly isNarrow = isNarrow;

  /**
   * A template reaches nothing but members of its class, so the enum is offered as one.
   */
  protected readonly modes = BroadcastInfoTypeEnum;
  protected readonly mode = toSignal(this.service.sidebarMode$, { requireSync: true });

  /**
   * Makes the same two calls as the back layer of the page, so both ways back end in the same
   * view. The selected list stays selected.
   */
  protected showLists(): void {
    this.panes.setShowBroadcastsList(true);
    this.panes.setShowNavigationbar(true);
  }
}
