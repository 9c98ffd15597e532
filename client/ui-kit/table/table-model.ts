import { signal } from '@angular/core';
import type { User } from '@core/models/people/user';

import type { IconBaseEnum } from '../icon/icon-table';
import type { TableButton } from '../lists/button-list.component';
import type { LazyTableLoader } from './lazy-table-loader';

export type RowId = number | string;

export enum ColumnTypes {
  NormalString = 'normal_string',
  TranslatedString = 'translated_string',
  /** Drawn by the template that `appTableCell` marks with the column's key. */
  Template = 'template',
}

export interface TableColumn {
  /** Translation key. */
  headerName: string;
  /** The field of a row's `data` to show, or the name of the template. */
  key: string;
  type: ColumnTypes;
  /** Share of the table's width, in percent. */
  width: number;
  /** The table's style sheet has classes that hide a column where room is short, and "align-end". */
  classes?: string | string[];
}

export interface TableNameColumn {
  /** Translation key. */
  header: string;
  /** Share of the table's width, in percent. */
  width: number;
  defaultImg?: IconBaseEnum;
  defaultName?: string;
  /** Translation key. */
  defaultDesc?: string;
}

export enum TableNameColumnImageTypes {
  NormalImage = 'img',
  ProfileImage = 'profileImage',
  Icon = 'icon',
  /** The preview or type icon of the file or folder in the row's `data.item`. */
  FileStorageImg = 'fileStorageImg',
}

/** What the name column shows of a row. */
export interface TableNameData {
  name?: string;
  description?: string;
  /** In its place in a narrow window, for what a column says elsewhere. */
  narrowDescription?: string;
  noImage?: boolean;
  image?: { type: TableNameColumnImageTypes; src?: string; user?: User };
  iconName?: IconBaseEnum;
  /** A short text in place of a picture, such as a group's initials. */
  avatar?: { content: string };
}

export class TableRow<Data = any> {
  constructor(
    /** Unique within the table. */
    readonly id: RowId,
    /** The values of the columns, by their keys. */
    readonly data: Data,
    readonly predifinedData: TableNameData = {},
    /** Ids of the model's buttons that this row offers. */
    readonly displayedButtons: readonly (number | string)[] = [],
    public isSelected = false,
  ) {}
}

export enum SortingOrder {
  Asc = 'asc',
  Desc = 'desc',
}

export interface SortingConfig {
  order: SortingOrder;
  /** The server's name of the field. */
  criteria: string;
  /** The item's field that sorting on the client compares. */
  criteriaKey: string;
}

/** One half of the sort menu. Header and texts are translation keys. */
export interface SortingList<Entry> {
  header: string;
  list: (Entry & { text: string; selected?: boolean })[];
}

export class TableSorting {
  constructor(
    readonly criteria: SortingList<Omit<SortingConfig, 'order'>>,
    readonly order: SortingList<{ value: SortingOrder }> = {
      header: 'shared.components.table.sortingOrderHeader',
      list: [
        { text: 'shared.components.table.sortingOrderAsc', value: SortingOrder.Asc, selected: true },
        { text: 'shared.components.table.sortingOrderDesc', value: SortingOrder.Desc },
      ],
    },
  ) {}

  /** The ticked entries; the first of a list in which none is ticked. */
  get config(): SortingConfig {
    const { criteria, criteriaKey } = tickedIn(this.criteria);
    return { order: tickedIn(this.order).value, criteria, criteriaKey };
  }

  /** Ticks the entries of a stored choice. */
  select({ order, criteria }: SortingConfig): this {
    for (const entry of this.order.list) entry.selected = entry.value === order;
    for (const entry of this.criteria.list) entry.selected = entry.criteria === criteria;
    return this;
  }
}

const tickedIn = <Entry>({ list }: SortingList<Entry>) => list.find(({ selected }) => selected) ?? list[0];

/** What a table shows. The screen, its loader and the table share one. */
export class TableModel<Data = any> {
  readonly data = signal<TableRow<Data>[]>([]);
  readonly isLoadingData = signal(false);
  /** With an id other than 0, the table begins with a row that leads back. */
  readonly currentFolder = signal<{ id: number } | null | undefined>(undefined);

  columns: TableColumn[] = [];
  /** In their place in a narrow window. */
  narrowColumns?: TableColumn[];
  predefinedColumns?: { nameColumn?: TableNameColumn };
  buttons?: TableButton<TableRow<Data>>[];
  sorting?: TableSorting;
  lazyLoader?: LazyTableLoader<any, any>;
  onRowClick?: (row: TableRow<Data>) => void;
  rowHeight = 56;
  /** The next page is asked for once this share of the rows has been drawn. */
  offsetToLoadNextBatch = 0.7;
  showCheckboxes = true;
  /** Gives each name as a tooltip, too. */
  showTitel = false;

  /** Rows that are loaded while this is set arrive selected. */
  allItemsSelected = false;
  /** Where a range selection starts. */
  lastSelectedItem?: TableRow<Data>;

  constructor(definition: Partial<Omit<TableModel<Data>, 'data' | 'isLoadingData' | 'currentFolder'>> = {}) {
    Object.assign(this, definition);
  }
}
