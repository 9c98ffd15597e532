/*
 * Shows chosen items as chips and lets the user search and untick them in a dialog. Unticking only
 * collects items in a signal; closing the dialog reports them to the parent one by one. The parent
 * owns the list and has to take the items out itself. Search and display names share one method,
 * so roles are found by the name that is shown.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, output, signal } from '@angular/core';
import { contains } from '@base/text/searching';

import { TolvarinService } from '@core/session/tolvarin.service';
import { TranslateService } from '@ngx-translate/core';

import { CheckboxComponent } from '../controls/checkbox.component';
import { SearchInputComponent } from '../controls/search-input.component';
import { IconComponent } from '../icon/icon.component';
import { RowWindowDirective } from '../lists/row-window.directive';
import { SelectScrollerComponent } from '../lists/select-scroller.component';
import { SelectScrollerItemComponent } from '../lists/select-scroller-item.component';
import { DIALOG_PARTS } from '../modal/dialog-parts';
import { ContactGroupNamePipe } from '../text/contact-group-name.pipe';
import { type ChipItem, type ChipType, roleName } from './chip-name';
import { ChipComponent } from './chip.component';

/** The chosen items of a list. Those that find no room are looked through, and unticked, in a dialog. */
@Component({
  selector: 'app-chip-container',
  imports: [
    CheckboxComponent,
    ChipComponent,
    ContactGroupNamePipe,
    DIALOG_PARTS,
    IconComponent,
    RowWindowDirective,
    SearchInputComponent,
    SelectScrollerComponent,
    SelectScrollerItemComponent,
  ],
  templateUrl: './chip-container.component.html',
  styleUrl: './chip-container.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChipContainerComponent<T extends ChipItem> {
  readonly containerWidth = input<{ value: number | string; type: string }>({ value: 500, type: 'px' });
  /** More than this many are counted in a chip that opens the dialog. */
  readonly maxChips = input(5);
  readonly chipType = input<ChipType | null>();
  readonly chips = input<readonly T[]>([]);
  readonly removeChip = output<T>();

  private readonly edition = inject(TolvarinService).appType;
  private readonly translate = inject(TranslateService);
  /**
   * Joins number and unit: 500 and "px" give "500px".
   */
  protected readonly width = computed(() => `${this.containerWidth().value}${this.containerWidth().type}`);
  protected readonly isOpen = signal(false);
  protected readonly searchText = signal('');
  /** In the order in which they were unticked. */
  protected readonly unticked = signal<ReadonlySet<T>>(new Set());
  /**
   * A comma separates alternatives: "ann,bob" keeps a chip whose name matches either part. A chip
   * without a name is never found.
   */
  protected readonly found = computed(() => {
    const parts = this.searchText().split(',');
    return this.chips().filter((chip) => {
      const name = this.nameOf(chip);
      return name && parts.some((part) => contains(name, part));
    });
  });

  protected nameOf(chip: T): string {
    if (this.chipType() !== 'userRole') return chip.name ?? '';
    // A role may have a translation key or a finished text; only a key goes through the
    // translation.
    const { text, isKey } = roleName(chip, this.edition);
    return isKey ? this.translate.instant(text) : text;
  }

  protected toggle(chip: T): void {
    // A copy, because a signal given the same set again would not report a change.
    const unticked = new Set(this.unticked());
    // Deleting tells whether the chip was in the set, so one call serves both directions. Chips
    // are compared by reference, and one unticked again moves to the end.
    if (!unticked.delete(chip)) unticked.add(chip);
    this.unticked.set(unticked);
  }

  protected close(): void {
    // Taken before the reset, which puts a new set in the signal. The dialog state is thus cleared
    // before the parent hears of the first removal.
    const removed = this.unticked();
    this.isOpen.set(false);
    this.searchText.set('');
    this.unticked.set(new Set());
    removed.forEach((chip) => this.removeChip.emit(chip));
  }
}
