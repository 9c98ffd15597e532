/*
 * Shows records in a table and exports the same records as a CSV file. Columns drive both: their
 * keys pick the values from a record, and their val texts form the header row of the file.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { CsvEncoder } from '@base/csv';
import { saveAsFile } from '@base/save-file';
import { ButtonComponent } from '@kit/button/button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { type SimpleColumn, SimpleTableComponent } from '@kit/table/simple-table.component';

const EXPORT_CSV_FILENAME = 'problematic_users.csv';

/** Rows that need the administrator's hand, to read and to save as a file. */
@Component({
  selector: 'app-conflict-user-modal',
  imports: [ButtonComponent, IconComponent, SimpleTableComponent],
  template: `
    <app-simple-table [items]="users()" [headerItems]="columnDefs()" [virtualized]="true" [height]="400" />
    <app-button
      text="dashboard.companySetting.user.wizard.conflict.modal.buttons.export"
      buttonType="textButton"
      (clicked)="exportConflictUsers()"
    >
      <app-icon icon="share" />
    </app-button>
  `,
  styles: `
    :host {
      display: flex;
      flex-direction: column;
      gap: var(--space-2);
      min-height: 160px;
    }

    app-simple-table {
      max-height: min-content;
    }

    app-button {
      align-self: start;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ConflictUserModalComponent {
  /** Records with the keys of the columns. */
  readonly users = input.required<readonly object[]>();
  /**
   * The order here is also the order of the columns in the exported file.
   */
  readonly columnDefs = input.required<readonly SimpleColumn[]>();

  protected exportConflictUsers(): void {
    const columns = this.columnDefs();
    // Picks cells by column key, so header and cells line up and other properties of a record stay
    // out. The cast is not checked at run time: a record without the key gives undefined. All
    // records are exported, not just the rows the virtualized table has drawn.
    const rows = this.users().map((user) => columns.map(({ key }) => (user as Record<string, string>)[key]));
    saveAsFile(CsvEncoder.encodeAsCSVBlob([columns.map(({ val }) => val), ...rows]), EXPORT_CSV_FILENAME);
  }
}
