/*
 * Shows a searchable list of contact groups with checkboxes and saves the ticked ones as a filter
 * through the account API. Ticks go into `chosenGroups`, a draft that starts from the
 * `selectedUserGroups` input and leaves that input alone. `submitFilter` sends the ids of the
 * draft and, once that succeeds, emits its groups through `confirm`. Hiding the modal is left to
 * the host: the picker does so in `onFilterModalConfirm`, where it also reloads its people with
 * the new filter.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { contains } from '@base/text/searching';
import { AccountService } from '@api/account/account.service';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { SearchFilter } from '@core/models/people/user-search';
import type { UserGroup } from '@core/models/people/user-group';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { SelectScrollerComponent } from '@kit/lists/select-scroller.component';
import { SelectScrollerItemComponent } from '@kit/lists/select-scroller-item.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { ContactGroupNamePipe } from '@kit/text/contact-group-name.pipe';

/** Limits the people of a picker to some contact groups, and saves that for this picker's place. */
@Component({
  selector: 'app-user-picker-filter-modal',
  imports: [
    CheckboxComponent,
    ContactGroupNamePipe,
    DIALOG_PARTS,
    RowWindowDirective,
    SearchInputComponent,
    SelectScrollerComponent,
    SelectScrollerItemComponent,
  ],
  template: `
    <app-modal [width]="525" [centerVertically]="true" (close)="close.emit()">
      <app-modal-head>{{ 'shared.components.userPicker.filterModal.title' | translate }}</app-modal-head>
      <app-modal-content>
        <div class="body">
          <app-search-input
            [placeholder]="'dashboard.chats.chatList.browseConversationsModal.placeholder' | translate"
            [focus]="true"
            [disabled]="disabled()"
            (searchTermChange)="searchUserGroup($event)"
          />
          @if (!userGroups().length) {
            <p>{{ 'shared.components.userPicker.filterModal.noGroups' | translate }}</p>
          }
          <app-select-scroller [searchedBy]="term()">
            <div #near="rowWindow" role="presentation" [appRowWindow]="shownGroups()" [rowHeight]="50">
              @for (group of near.drawn(); track group.id) {
                <app-select-scroller-item (select)="toggleFilterGroup(group)">
                  <span class="group">{{ group.name | contactGroupName }}</span>
                  <span class="cut" dir="auto">{{ group.name }}</span>
                  <app-checkbox inert [isSelected]="isFilterGroupSelected(group)" />
                </app-select-scroller-item>
              }
            </div>
          </app-select-scroller>
        </div>
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="shared.components.userPicker.filterModal.resetBtn"
          buttonType="textButton"
          [disabled]="!userGroups().length || !selectedUserGroups().length"
          (clicked)="chosenGroups.set([])"
        />
        <app-button
          text="shared.components.userPicker.filterModal.applyBtn"
          buttonType="containedButton"
          [loading]="isSaving()"
          (clicked)="submitFilter()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styleUrl: './group-mark.css',
  styles: `
    .body {
      display: flex;
      flex-direction: column;
      gap: var(--space-3);
      height: min(420px, calc(100vh - 300px));
      padding: 2px;
    }

    app-select-scroller-item {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      height: 50px;
      padding-inline: var(--space-2);
      color: var(--text);
    }

    app-select-scroller-item + app-select-scroller-item {
      border-block-start: 1px solid var(--line);
    }

    .cut {
      flex: 1;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserPickerFilterModalComponent {
  readonly userGroups = input<readonly UserGroup[]>([]);
  readonly disabled = input(false);
  readonly selectedUserGroups = input<readonly UserGroup[]>([]);
  readonly companyId = input<number | null | undefined>();
  readonly searchFilter = input<`${SearchFilter}`>('contacts');
  readonly close = output<void>();
  readonly confirm = output<UserGroup[]>();
  private readonly account = inject(AccountService);
  private readonly dialogs = inject(GlobalDialogMessageService);

  protected readonly term = signal('');
  /**
   * A writable copy, taken afresh whenever the input gets a new value; ticks that were not
   * submitted are lost then. The reset button only empties this draft, and nothing is saved before
   * `submitFilter`.
   */
  protected readonly chosenGroups = linkedSignal(() => [...this.selectedUserGroups()]);
  /**
   * Narrows only what is drawn. A ticked group that the search hides stays in `chosenGroups` and
   * is saved with the others.
   */
  protected readonly shownGroups = computed(() =>
    this.userGroups().filter(({ name }) => contains(name, this.term())),
  );
  protected readonly isSaving = signal(false);

  searchUserGroup(term: string): void {
    this.term.set(term);
  }

  toggleFilterGroup(group: UserGroup): void {
    // With groups 4 and 9 chosen, toggling 4 leaves [9], and toggling it again gives [9, 4]: the
    // order follows the ticks. Both branches make a new array, because a signal that is given the
    // same array back notifies nobody.
    this.chosenGroups.update((chosen) =>
      this.isFilterGroupSelected(group) ? chosen.filter(({ id }) => id !== group.id) : [...chosen, group],
    );
  }

  /**
   * Goes by id, so a group counts as ticked even if `userGroups` and `selectedUserGroups` hold
   * different objects for it.
   */
  isFilterGroupSelected({ id }: UserGroup): boolean {
    return this.chosenGroups().some((group) => group.id === id);
  }

  submitFilter(): void {
    const companyId = this.companyId();
    // Without an organisation nothing is sent or emitted. A second click while a request runs is
    // dropped.
    if (!companyId || this.isSaving()) return;
    // Read once, before the request: ticks changed while it runs don't reach `confirm`, which
    // emits just the groups that were sent. An empty list is valid, and the picker takes it as no
    // limit.
    const chosen = this.chosenGroups();
    this.isSaving.set(true);
    this.account
      .setSearchFilter(
        companyId,
        this.searchFilter(),
        chosen.map(({ id }) => id),
      )
      .subscribe((result) => {
        this.isSaving.set(false);
        // Anything but `true` counts as a failure. Nothing is emitted then, the ticks stay, and as
        // `isSaving` is false again the user can submit once more.
        if (result === true) this.confirm.emit(chosen);
        else this.dialogs.showToastError(GlobalErrorKey.GeneralRequestError);
      });
  }
}
