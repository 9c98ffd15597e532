/*
 * Shows the large table fed page by page and the simple table fed from arrays. The loader and its
 * model refer to each other: the model describes columns, buttons and sorting, while the loader
 * computes a page of ids on request and turns them into rows. The component creates the loader,
 * gives the model a folder and then starts it. No server is involved, as ids follow from the
 * position in the list.
 */
import { ChangeDetectionStrategy, Component } from '@angular/core';
import { delay, of } from 'rxjs';

import { LazyTableLoader } from '../table/lazy-table-loader';
import { SimpleTableComponent } from '../table/simple-table.component';
import { TableCellDirective } from '../table/table-cell.directive';
import {
  ColumnTypes,
  TableModel,
  TableNameColumnImageTypes,
  TableRow,
  TableSorting,
} from '../table/table-model';
import { TableComponent } from '../table/table.component';
import { GallerySectionComponent } from './gallery-section.component';
import { sampleUsers } from './samples';

/**
 * Shared by the lazy loader and the virtualized simple table, so both are shown at the same
 * length.
 */
const rowCount = 10_000;

class SampleLoader extends LazyTableLoader<{ id: number }> {
  /**
   * The field is set while the loader is being constructed, so the model receives a loader that is
   * not finished yet and must not need its model at that moment. The arrow function for removal
   * keeps this bound to the loader.
   */
  readonly model: TableModel = new TableModel({
    lazyLoader: this,
    predefinedColumns: { nameColumn: { header: 'Users', width: 50 } },
    columns: [
      { headerName: 'Number', key: 'id', type: ColumnTypes.NormalString, width: 20, classes: 'align-end' },
      {
        headerName: 'Status',
        key: 'status',
        type: ColumnTypes.Template,
        width: 30,
        classes: 'sm-display-none',
      },
    ],
    buttons: [
      { id: 'stay', displayString: 'kit.stay', callbackFn: () => undefined },
      { id: 'remove', displayString: 'label.remove', callbackFn: (row) => this.removeItems([row]) },
    ],
    sorting: new TableSorting({
      header: 'Sort by',
      list: [{ text: 'Number', criteria: 'id', criteriaKey: 'id', selected: true }],
    }),
  });

  /**
   * The sample user is picked by id % 12, so id 12 takes index 0 and id 1 takes index 1, whose own
   * id is 2. The row's id is thus not the id of the user it shows. The strings at the end have to
   * match the button ids in the model, and the user in the row data is what the status template
   * reads.
   */
  generateTableItemsViewModel(items: { id: number }[]): TableRow[] {
    return items.map(({ id }) => {
      const user = sampleUsers[id % sampleUsers.length];
      const image = { type: TableNameColumnImageTypes.ProfileImage, user };
      const name = { name: user.name, description: 'Created: 03.02.2025 09:12', image };
      return new TableRow(id, { id, user }, name, ['stay', 'remove']);
    });
  }

  protected fetchPage(offset: number) {
    // Shortens the last page: at offset 9,990 at most 10 ids remain. Past the end the length is
    // negative, which Array.from treats as zero, giving an empty page.
    const length = Math.min(this.LISTING_LIMIT, rowCount - offset);
    // Positions start at 0 and ids at 1. Ascending, position 0 gives id 1; in any other order it
    // gives 10,000, and position 9,999 gives 1.
    const idAt = (position: number) => (this.sorting[0] === 'id_asc' ? position + 1 : rowCount - position);
    // The delay makes the page arrive asynchronously, after fetchPage has returned.
    return of(Array.from({ length }, (_, index) => ({ id: idAt(offset + index) }))).pipe(delay(20));
  }
}

@Component({
  selector: 'app-gallery-tables',
  imports: [GallerySectionComponent, SimpleTableComponent, TableCellDirective, TableComponent],
  template: `
    <app-gallery-section name="Table">
      <app-table label="Users" [model]="loader.model">
        <ng-template appTableCell="status" let-data>{{ data.user.online ? 'Online' : 'Away' }}</ng-template>
      </app-table>
    </app-gallery-section>
    <app-gallery-section name="Simple table">
      <app-simple-table [headerItems]="columns" [items]="results" />
      <app-simple-table [headerItems]="columns" [items]="many" [virtualized]="true" [height]="200" />
    </app-gallery-section>
  `,
  styles: `
    :host {
      display: contents;
    }

    app-table {
      height: 440px;
    }

    app-simple-table {
      flex: 1 1 300px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TablesSectionComponent {
  protected readonly loader = new SampleLoader();
  protected readonly columns = [
    { key: 'step', val: 'Step' },
    { key: 'result', val: 'Result' },
  ];
  /**
   * The last step has neither a result nor a class, which shows a row with a missing cell and no
   * colouring.
   */
  protected readonly results = [
    { step: 'Connect', result: 'Connected', designClass: 'info-message' },
    { step: 'Certificate', result: 'Expires in a week', designClass: 'warning-message' },
    { step: 'Sign in', result: 'Wrong password', designClass: 'error-message' },
    { step: 'Search' },
  ];
  /**
   * Unlike the lazy table, this one gets its 10,000 rows as objects in memory at once; only their
   * display is virtualized.
   */
  protected readonly many = Array.from({ length: rowCount }, (_, index) => ({
    step: index + 1,
    result: 'Imported',
  }));

  /**
   * Fields are initialised before this body runs, so the loader and its model exist. The folder is
   * set first so that whatever initialize reads from the model already finds it.
   */
  constructor() {
    this.loader.model.currentFolder.set({ id: 1 });
    this.loader.initialize();
  }
}
