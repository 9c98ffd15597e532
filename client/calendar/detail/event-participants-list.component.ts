/*
 * Lists the creator of an event and its invited people, each with an icon for their answer.
 * Members are loaded from the invites whenever the event changes, then matched with the invites to
 * pair people with statuses, and sorted by name. Both the creator and the participants are drawn
 * through one shared template, which expects user and name in its context. Long lists are
 * windowed, so the row height given to the directive must equal the 40px in the styles.
 */
import { NgTemplateOutlet } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { UsersService } from '@api/users/users.service';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import { ApiError } from '@core/request/api-error';
import { injectNames } from '@core/session/names';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { map, switchMap } from 'rxjs';
import { getMembersFromInvites, inviteeOf } from '../invitees';

const TEXTS = 'dashboard.calendar.eventDetail.eventParticipantsList';
/**
 * Keyed by invite status. The same keys serve as CSS classes that colour the icons, so renaming
 * one means changing the styles too. Partial makes a lookup possibly undefined, and the template
 * then draws no icon.
 */
const answers: Partial<Record<string, { icon: IconBaseEnum; label: string }>> = {
  accepted: { icon: IconBaseEnum.CheckCircle, label: `${TEXTS}.accepted` },
  open: { icon: IconBaseEnum.Help, label: `${TEXTS}.open` },
  declined: { icon: IconBaseEnum.ExitCircle, label: `${TEXTS}.declined` },
};

/** The creator of an event, and the invited people with their answers. */
@Component({
  selector: 'app-event-participants-list',
  imports: [IconComponent, NgTemplateOutlet, ProfileImageComponent, RowWindowDirective, TranslatePipe],
  template: `
    @if (event().creator; as user) {
      <h3>{{ 'dashboard.calendar.eventDetail.eventParticipantsList.creator' | translate }}</h3>
      <div class="person">
        <ng-container
          *ngTemplateOutlet="person; context: { user, name: user.firstName + ' ' + user.lastName }"
        />
      </div>
    }
    @if (participants().length) {
      <h3>
        {{ 'dashboard.calendar.eventDetail.eventParticipantsList.participants' | translate }} ({{
          participants().length
        }})
      </h3>
      <ul #near="rowWindow" [appRowWindow]="participants()" [rowHeight]="40">
        @for (one of near.drawn(); track one) {
          <li class="person">
            <ng-container *ngTemplateOutlet="person; context: one" />
            @if (one.answer; as answer) {
              <span
                role="img"
                [class]="one.status"
                [title]="answer.label | translate"
                [attr.aria-label]="answer.label | translate"
                ><app-icon [icon]="answer.icon"
              /></span>
            }
          </li>
        }
      </ul>
    }
    <ng-template #person let-user="user" let-name="name">
      <app-profile-image [user]="user" />
      <span class="cut">
        <bdi>{{ name }}</bdi>
        @if (user.status) {
          <small class="cut" [title]="user.status">{{ user.status }}</small>
        }
      </span>
    </ng-template>
  `,
  styles: `
    :host {
      display: block;
      max-height: 15rem;
      padding: var(--space-1) var(--space-4) var(--space-2);
      overflow: hidden auto;
      border-block-start: 1px solid var(--line);
      outline-offset: -2px;
      scrollbar-width: thin;
    }
    h3,
    small {
      display: block;
      color: var(--text-faint);
      font: var(--type-meta);
    }
    h3 {
      padding-block: var(--space-2) 2px;
      font-weight: 600;
    }
    .person {
      display: flex;
      align-items: center;
      gap: 10px;
      height: 40px;
    }
    .person > .cut {
      flex: 1;
    }
    app-icon {
      width: 20px;
      height: 20px;
    }
    .open {
      --icon-ink: var(--icon-faint);
    }
    .accepted {
      --icon-ink: var(--success-text);
    }
    .declined {
      --icon-ink: var(--danger);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  // A long list scrolls by keyboard too.
  host: { '[attr.tabindex]': 'participants().length > 3 ? 0 : null' },
})
export class EventParticipantsListComponent {
  readonly event = input.required<CalendarEvent>();
  private readonly users = inject(UsersService);
  private readonly names = injectNames();

  /**
   * switchMap abandons the lookup for an earlier event, so its members cannot land in the current
   * list. A failed lookup counts as no members, and the empty initial value lets participants be
   * computed before an answer arrives.
   */
  private readonly members = toSignal(
    toObservable(this.event).pipe(
      switchMap((event) => getMembersFromInvites(event, this.users)),
      map((members) => (members instanceof ApiError ? [] : members)),
    ),
    { initialValue: [] },
  );
  /**
   * Computed again when the event changes and when its members arrive, so rows can fill in after
   * the first drawing.
   */
  protected readonly participants = computed(() => {
    // Keyed by the invitee object rather than an id. If two invites resolve to the same object,
    // they become one row with the status of the later invite.
    const statuses = new Map(
      this.event().invites.map((invite) => [inviteeOf(invite, this.members()), invite.status]),
    );
    // Sorting works on the keys, and the status is looked up again by object identity. This holds
    // as long as sorted returns the same objects and not copies.
    return this.names.sorted([...statuses.keys()]).map((user) => {
      const status = statuses.get(user)!;
      // The row doubles as the context of the person template, which picks out user and name;
      // status and answer are read by the row around it.
      return { user, status, name: this.names.nameOf(user), answer: answers[status] };
    });
  });
}
