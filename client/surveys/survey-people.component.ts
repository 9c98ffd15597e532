/*
 * Lists people in a scrolling box that draws the rows its row window hands out. The users pass
 * through the session's order of names and then, if participants are given, through a second sort
 * that brings those who took part to the top. The same set of participant ids decides the icon and
 * the hidden text of a row, so order and marks cannot disagree.
 */
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import type { User } from '@core/models/people/user';
import { injectNames } from '@core/session/names';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconComponent } from '@kit/icon/icon.component';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { TranslatePipe } from '@ngx-translate/core';

/** People with their pictures, in the user's order of names. */
@Component({
  selector: 'app-survey-people',
  imports: [IconComponent, ProfileImageComponent, RowWindowDirective, TranslatePipe],
  template: `
    @let rowHeight = sizePx() + 8;
    <ul #near="rowWindow" [appRowWindow]="sorted()" [rowHeight]="rowHeight">
      @for (user of near.drawn(); track user.id) {
        <li [style.height.px]="rowHeight">
          <app-profile-image [user]="user" [sizePx]="sizePx()" />
          <bdi class="cut">{{ names.nameOf(user) }}</bdi>
          @if (participants()) {
            @let isDone = participantIds().has(user.id);
            <app-icon [class.done]="isDone" [icon]="isDone ? 'checkCircle' : 'help'" />
            <span class="visually-hidden">{{
              (isDone ? 'dashboard.surveys.people.participated' : 'dashboard.surveys.people.pending')
                | translate
            }}</span>
          }
        </li>
      }
    </ul>
  `,
  styles: `
    :host {
      display: block;
      max-height: 260px;
      overflow: hidden auto;
      scrollbar-width: thin;
    }
    li {
      position: relative;
      display: flex;
      align-items: center;
      gap: var(--space-3);
      color: var(--text);
    }
    app-icon {
      margin-inline-start: auto;
    }
    .done {
      --icon-ink: var(--success-text);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { tabindex: '0' },
})
export class SurveyPeopleComponent {
  readonly users = input.required<readonly User[]>();
  /** Marks who has taken part, and lists them first. */
  readonly participants = input<readonly User[]>();
  /**
   * The row height follows from it: 30 gives rows of 38px. The list item and the row window must
   * get the same height, or the window would reckon with other positions than those drawn.
   */
  readonly sizePx = input(30);

  protected readonly names = injectNames();
  /**
   * Without participants the set is built from undefined and is empty, so `sorted` needs no case
   * of its own.
   */
  protected readonly participantIds = computed(() => new Set(this.participants()?.map(({ id }) => id)));
  protected readonly sorted = computed(() => {
    const done = this.participantIds();
    // Gives 1 when only b has taken part, which puts b first, and 0 when both or neither have.
    // Sorting is stable, so the order by name survives within both groups.
    return this.names.sorted(this.users()).sort((a, b) => Number(done.has(b.id)) - Number(done.has(a.id)));
  });
}
