/*
 * Shows the contact groups in a table and lets an administrator create, edit and delete them. The
 * table manager loads the rows and calls back into this component through the UserGroupsPage
 * interface. Create and edit open dialogs that report back through onChange, which loads the table
 * again. Deletion, from a row or for the ticked rows, runs through askToDelete, which takes
 * deleted rows out directly.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, signal } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import { UserGroup } from '@core/models/people/user-group';
import { isUnanswered } from '@core/request/api-error';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { injectDialogs } from '@kit/modal/dialogs';
import { AddButtonComponent } from '@kit/settings/add-button.component';
import { TablePageComponent } from '@kit/settings/table-page.component';
import { TableRow } from '@kit/table/table-model';
import { TableComponent } from '@kit/table/table.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { TableToolsComponent } from '../table-tools.component';
import {
  groupFilters,
  type GroupRow,
  type UserGroupsPage,
  UserGroupsSettingsButtons,
  UserGroupsSettingsTableDataManager,
} from './user-groups-settings-table-data-manager';

const TEXTS = 'dashboard.companySettings.userGroups';

/** The organisation's contact groups. */
@Component({
  selector: 'app-user-groups-settings',
  imports: [AddButtonComponent, TableComponent, TablePageComponent, TableToolsComponent, TranslatePipe],
  templateUrl: './user-groups-settings.component.html',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserGroupsSettingsComponent implements UserGroupsPage {
  protected readonly admin = inject(CompanySettingsService);
  private readonly manage = inject(ManageService);
  private readonly translations = inject(TranslateService);
  private readonly dialogs = injectDialogs();

  readonly companyId = this.admin.companyId();
  protected readonly filters = groupFilters;
  /**
   * Field initialisers run in order, so manage has to be declared above this line. Passing this
   * early works because the manager uses the page later, when it fetches or a button is clicked.
   */
  protected readonly tableManager = new UserGroupsSettingsTableDataManager(this, this.manage);
  protected readonly selectedUserGroups = signal<UserGroup[]>([]);
  protected readonly bulkButtons = [
    {
      id: UserGroupsSettingsButtons.Delete,
      displayString: `${TEXTS}.deleteGroups.title`,
      icon: IconBaseEnum.Delete,
      // The selection is read at the click, so the button acts on what is ticked at that moment.
      callbackFn: () => void this.askToDelete(this.selectedUserGroups()),
    },
  ];

  constructor() {
    this.tableManager.initialize();
    inject(DestroyRef).onDestroy(() => this.tableManager.destroy());
  }

  async editGroup(userGroupToEdit: UserGroup): Promise<void> {
    // The dynamic import keeps the editor's code out of this module until a dialog is first
    // opened.
    const load = () => import('./user-group-edit.component').then((m) => m.UserGroupEditComponent);
    // The keys of this object are the names of the dialog component's required inputs. The arrow
    // function keeps this bound when the dialog calls it.
    await this.dialogs.open(load, { userGroupToEdit, onChange: () => this.reload() });
  }

  /** A ticked row stands for all ticked ones, any other for itself. */
  deleteFromRow({ isSelected, data }: TableRow<GroupRow>): Promise<void> {
    return this.askToDelete(isSelected ? this.selectedUserGroups() : [data.group]);
  }

  protected async createGroup(): Promise<void> {
    const load = () => import('./user-group-wizard.component').then((m) => m.UserGroupWizardComponent);
    await this.dialogs.open(load, { onChange: () => this.reload() });
  }

  protected selectedItemsChanged(rows: TableRow<GroupRow>[]): void {
    this.selectedUserGroups.set(rows.map(({ data }) => data.group));
  }

  private reload(): void {
    this.tableManager.initialize(true);
  }

  private async askToDelete(groups: UserGroup[]): Promise<void> {
    const title = groups.length > 1 ? `${TEXTS}.deleteGroups.title` : `${TEXTS}.deleteGroup.title`;
    // Lives outside the action so that it survives from one run to the next: a second attempt in
    // the same dialog asks only for the groups that are not yet deleted.
    let remaining = groups;
    await this.dialogs.confirm({
      title,
      message: this.deletionQuestion(groups),
      confirm: title,
      failure: `${TEXTS}.deleteGroup.error`,
      danger: true,
      action: async () => {
        // Requests run in parallel, and answers come back in the order of remaining, whichever
        // finishes first. The index is what links an answer to its group.
        const answers = await Promise.all(
          remaining.map(({ id }) => firstValueFrom(this.manage.deleteGroup(this.companyId, id))),
        );
        // Both filters depend on the old remaining, so it is replaced after the rows are removed.
        // For ids 4, 7 and 9 with the answers true, error, true, rows 4 and 9 disappear, 7
        // remains, and the error is returned.
        this.tableManager.removeItems(remaining.filter((_, index) => answers[index] === true));
        remaining = remaining.filter((_, index) => answers[index] !== true);
        // For an answer that counts as unanswered, the table is fetched again instead of being
        // left as it stands.
        if (answers.some(isUnanswered)) this.reload();
        // Gives the dialog the first answer that is not true, or true if all deletions succeeded.
        return answers.find((answer) => answer !== true) ?? true;
      },
    });
  }

  /**
   * Needs at least one group, as the singular wording reads the first one's name. The sentence is
   * glued from two translated halves around the name or the number, so any spaces have to be part
   * of the translations.
   */
  private deletionQuestion(groups: UserGroup[]): string {
    const text = (key: string) => String(this.translations.instant(key));
    const prefix = `${TEXTS}.deleteGroup.description`;
    const question =
      groups.length > 1
        ? text(`${prefix}.3`) + groups.length + text(`${prefix}.4`)
        : text(`${prefix}.1`) + groups[0].name + text(`${prefix}.2`);
    // One group with a channel is enough to add the warning for the whole selection.
    const hasChannel = groups.some(({ createChannel }) => createChannel);
    return hasChannel ? `${question} ${text(`${TEXTS}.deleteGroup.channelWarning`)}` : question;
  }
}
