import { ChangeDetectionStrategy, Component, computed, input, signal } from '@angular/core';
import type { User } from '@core/models/people/user';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { TranslatePipe } from '@ngx-translate/core';
import { injectNames } from './people';

const LIMIT_STEP = 20;

/** People with their pictures, in the user's order of names. The list grows while it is scrolled. */
@Component({
  selector: 'app-survey-people',
  imports: [IconComponent, InfiniteScrollDirective, ProfileImageComponent, TranslatePipe],
  template: `
    <ul tabindex="0" (appInfiniteScroll)="shownCount.set(shownCount() + limitStep)">
      @for (user of sorted().slice(0, shownCount()); track user.id) {
        <li>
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
    ul {
      max-height: 260px;
      margin: 0;
      padding: 0;
      overflow: hidden auto;
      scrollbar-width: thin;
    }
    li {
      position: relative;
      display: flex;
      align-items: center;
      gap: var(--space-3);
      padding-block: var(--space-1);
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
})
export class SurveyPeopleComponent {
  readonly users = input.required<readonly User[]>();
  /** Marks who has taken part, and lists them first. */
  readonly participants = input<readonly User[]>();
  readonly sizePx = input(30);

  protected readonly names = injectNames();
  protected readonly limitStep = LIMIT_STEP;
  protected readonly shownCount = signal(LIMIT_STEP);
  protected readonly participantIds = computed(() => new Set(this.participants()?.map(({ id }) => id)));
  protected readonly sorted = computed(() => {
    const done = this.participantIds();
    return this.names.sorted(this.users()).sort((a, b) => Number(done.has(b.id)) - Number(done.has(a.id)));
  });
}
