/*
 * Shows search fields, a keyboard list, chips and panel rows, filled from the sample users. The
 * search select forms a loop: typing writes the term, the term decides which users are found, and
 * selecting one of them writes that name back as the term. The chips work on a list of their own,
 * from which they can be removed until it is empty.
 */
import { ChangeDetectionStrategy, Component, computed, signal } from '@angular/core';

import { ChipContainerComponent } from '../chips/chip-container.component';
import { ChipComponent } from '../chips/chip.component';
import { SearchInputComponent } from '../controls/search-input.component';
import { SearchSelectComponent } from '../controls/search-select.component';
import { ListItemComponent } from '../lists/list-item.component';
import { SelectScrollerComponent } from '../lists/select-scroller.component';
import { SelectScrollerItemComponent } from '../lists/select-scroller-item.component';
import { SelectionListComponent, SelectionListItemComponent } from '../lists/selection-list.component';
import { MenuItemComponent } from '../menu/menu-item.component';
import { MenuComponent } from '../menu/menu.component';
import { GallerySectionComponent } from './gallery-section.component';
import { sampleUsers } from './samples';

/**
 * The rule for the collapsed search field follows the general width of 260px and is also more
 * specific, so it wins while that class is set. The menu is declared after the row that opens it,
 * which works because a template reference can be used anywhere in the same template.
 */
@Component({
  selector: 'app-gallery-lists',
  imports: [
    ChipComponent,
    ChipContainerComponent,
    GallerySectionComponent,
    ListItemComponent,
    MenuComponent,
    MenuItemComponent,
    SearchInputComponent,
    SearchSelectComponent,
    SelectionListComponent,
    SelectionListItemComponent,
    SelectScrollerComponent,
    SelectScrollerItemComponent,
  ],
  template: `
    <app-gallery-section name="Search fields">
      <app-search-input placeholder="Search" />
      <app-search-input placeholder="Search" _searchTerm="Norrvik" />
      <app-search-input placeholder="Search" [disabled]="true" />
      <app-search-input placeholder="Search" [collapsible]="true" />
      <app-search-select [selectionOverlay]="true" [(searchInput)]="term">
        <app-selection-list>
          @for (user of found(); track user.id) {
            <app-selection-list-item (select)="term.set(user.name)">{{ user.name }}</app-selection-list-item>
          }
        </app-selection-list>
      </app-search-select>
    </app-gallery-section>

    <app-gallery-section name="Keyboard list">
      <app-select-scroller>
        @for (user of users; track user.id) {
          <app-select-scroller-item>{{ user.name }}</app-select-scroller-item>
        }
      </app-select-scroller>
    </app-gallery-section>

    <app-gallery-section name="Chips">
      <app-chip-container
        chipType="user"
        [containerWidth]="{ value: 100, type: '%' }"
        [chips]="chosen()"
        (removeChip)="remove($event.id)"
      />
      <app-chip chipType="status" status="success">Active</app-chip>
      <app-chip chipType="status" status="warning">Key missing</app-chip>
      <app-chip chipType="status" status="error">Locked</app-chip>
      <app-chip chipType="clear" [disabled]="true">Control systems</app-chip>
    </app-gallery-section>

    <app-gallery-section name="Rows of a panel">
      <div class="panel">
        <app-list-item title="Members" value="14" icon="group" [hasAction]="true" />
        <app-list-item title="Night shift" detail="Every second week" icon="history" [selected]="true" />
        <app-list-item title="Desk plan" icon="file" [contextMenu]="menu" />
        <app-list-item title="Not for guests" icon="lock" [disabled]="true" />
        <app-menu #menu><app-menu-item>Open</app-menu-item></app-menu>
      </div>
    </app-gallery-section>
  `,
  styles: `
    :host {
      display: contents;
    }

    app-search-input,
    app-search-select {
      width: 260px;
      max-width: 100%;
    }

    app-search-input.collapsed {
      width: var(--target);
    }

    app-select-scroller {
      height: 140px;
    }

    app-select-scroller-item {
      padding: var(--space-2);
    }

    app-chip-container {
      width: 100%;
    }

    .panel {
      width: 310px;
      max-width: 100%;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ListsSectionComponent {
  /**
   * At most six users, for both the search select and the keyboard list. slice makes a copy, so
   * the samples themselves keep their order and length.
   */
  protected readonly users = sampleUsers.slice(0, 6);
  /**
   * Bound both ways to the search select, whose input may hand back null or undefined as well as
   * text.
   */
  protected readonly term = signal<string | null | undefined>('');
  /**
   * Matches any part of the name and ignores case: BRE finds a name that contains bre. An empty,
   * null or undefined term finds all users, since every string includes the empty one. The
   * fallback to an empty string is needed because toLowerCase would throw on null. After a
   * selection the term is a full name, so only names containing it remain.
   */
  protected readonly found = computed(() =>
    this.users.filter(({ name }) => name.toLowerCase().includes((this.term() ?? '').toLowerCase())),
  );
  /**
   * Up to nine users, kept apart from the list above: removing a chip does not affect the search
   * or the keyboard list.
   */
  protected readonly chosen = signal(sampleUsers.slice(0, 9));

  protected remove(id: number): void {
    // filter builds a new array, and that is what makes the signal notify the template; removing
    // the entry in place would keep the same reference and leave the chips as they were. An id
    // that is not in the list removes nothing.
    this.chosen.update((users) => users.filter((user) => user.id !== id));
  }
}
