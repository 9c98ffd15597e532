import { NgTemplateOutlet } from '@angular/common';
import { ChangeDetectionStrategy, Component, input, linkedSignal, output } from '@angular/core';
import type { User } from '@core/models/people/user';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import type { PagedList } from '@kit/lists/paged-list';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { TranslatePipe } from '@ngx-translate/core';

export const PEOPLE_PER_PAGE = 100;

/** Somebody who read or liked a message, and when. */
export interface PersonEntry {
  /** Of the user. */
  id: number;
  user: User;
  time: Date | null;
}

/** The scrolling list of a message's readers or likes. */
@Component({
  selector: 'app-people-list',
  imports: [
    FormatDatePipe,
    InfiniteScrollDirective,
    LoadFailedComponent,
    NgTemplateOutlet,
    ProfileImageComponent,
    RowWindowDirective,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './people-list.component.html',
  styleUrl: './people-list.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PeopleListComponent {
  /** A new list for each message. */
  readonly list = input.required<PagedList<PersonEntry>>();
  readonly label = input.required<string>();
  /** The user whose row takes a like back. */
  readonly removableId = input<number>();
  readonly remove = output<void>();

  /** While the same list is loaded again, its former entries stay. */
  protected readonly entries = linkedSignal<
    { list: PagedList<PersonEntry>; items: PersonEntry[]; isLoading: boolean },
    PersonEntry[]
  >({
    source: () => ({ list: this.list(), items: this.list().items(), isLoading: this.list().isLoading() }),
    computation: ({ list, items, isLoading }, previous) =>
      isLoading && !items.length && previous?.source.list === list ? previous.value : items,
  });
}
