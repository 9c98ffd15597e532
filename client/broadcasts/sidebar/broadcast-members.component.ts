/*
 * Shows the recipients of one broadcast list and lets the user remove them. The list's id drives a
 * resource that fetches the members; the template draws what arrives as a windowed list, a spinner
 * while the request runs, or a retry panel. Removal goes through BroadcastService, and its result
 * is written back into the same resource, so the drawn list has a single source. Title buttons
 * change the sidebar mode in that service too, which is how this panel gets replaced or closed.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, resource, signal } from '@angular/core';
import type { BroadcastList } from '@api/broadcasts/broadcast-list';
import { BroadcastsService } from '@api/broadcasts/broadcasts.service';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { injectQuery } from '@core/request/query';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { AsideComponent } from '@kit/panels/aside.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { BroadcastInfoTypeEnum, BroadcastService } from '../broadcast.service';
import { BroadcastMemberComponent } from './broadcast-member.component';

/** The recipients of a list. The last one cannot be removed. */
@Component({
  selector: 'app-broadcast-members',
  imports: [
    AsideComponent,
    AsideTitleComponent,
    BroadcastMemberComponent,
    IconButtonComponent,
    LoadFailedComponent,
    RovingListDirective,
    RowWindowDirective,
    SpinnerComponent,
    TranslatePipe,
  ],
  template: `
    @let heading = 'dashboard.chats.chatList.broadcasts.sidebar.members' | translate;
    @let shown = members();
    <app-aside role="region" [attr.aria-label]="heading">
      <app-aside-title
        [showBackButton]="true"
        (onBack)="service.setSidebarMode(modes.Info)"
        (onClose)="service.setSidebarMode(modes.Hidden)"
      >
        {{ heading }}
        <app-icon-button
          withIcon="yes"
          hoverText="label.add"
          balloonPosition="down"
          icon="personAdd"
          (clicked)="service.edit(broadcast())"
        />
      </app-aside-title>
      @if (shown) {
        <ul appRovingList #near="rowWindow" [appRowWindow]="shown" [rowHeight]="56">
          @for (member of near.drawn(); track member.id) {
            <li>
              <app-broadcast-member
                [member]="member"
                [canDelete]="shown.length > 1"
                [isBusy]="isRemoving()"
                (onDeleteUser)="remove($event)"
              />
            </li>
          }
        </ul>
      } @else if (answer.isLoading()) {
        <app-spinner />
      } @else {
        <app-load-failed (retry)="answer.reload()" />
      }
    </app-aside>
  `,
  styles: `
    :host {
      display: contents;
    }

    ul {
      margin: var(--space-2);
    }

    app-spinner {
      margin-block: var(--space-6);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BroadcastMembersComponent {
  readonly broadcast = input.required<BroadcastList>();
  protected readonly service = inject(BroadcastService);
  private readonly api = inject(BroadcastsService);
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly query = injectQuery();

  /**
   * Templates reach class members but not imports, so the enum is exposed here for the title's
   * buttons.
   */
  protected readonly modes = BroadcastInfoTypeEnum;
  /**
   * One flag shared by all rows: while a removal runs, every row is told that it is busy, not just
   * the one clicked.
   */
  protected readonly isRemoving = signal(false);
  /**
   * Narrowing the input to its id keeps the resource steady: a new broadcast object with the same
   * id yields an equal value and causes no new request.
   */
  private readonly listId = computed(() => this.broadcast().id!);
  /**
   * Runs again when the id changes. The sorting preference is read inside the loader, where
   * signals are not tracked, so changing it does not by itself refetch.
   */
  protected readonly answer = resource({
    params: this.listId,
    loader: ({ params }) =>
      this.query(this.api.listMembers(params, this.session.userSettings.getPreferedSorting())),
  });
  /**
   * A failed request can arrive as an ApiError value. Turning it into undefined makes it look like
   * a list not yet loaded, and the template then tells the two apart by isLoading.
   */
  protected readonly members = computed(() => {
    const answer = this.answer.value();
    return answer instanceof ApiError ? undefined : answer;
  });

  protected async remove(member: User): Promise<void> {
    this.isRemoving.set(true);
    const result = await this.service.removeMember(this.listId(), member.id);
    this.isRemoving.set(false);
    // Dropping the member locally saves a request. From two members, one is left, and shown.length
    // > 1 turns false, so the last row loses its delete option.
    if (result === true) return this.answer.set(this.members()?.filter(({ id }) => id !== member.id));
    this.messages.showToastFailure(result);
    // With isUnanswered set, the list is fetched again; after other failures it stays as drawn.
    if (result.isUnanswered) this.answer.reload();
  }
}
