import type { TableModel, TableRow } from './table-model';

export const selectedRows = (model: TableModel): TableRow[] => model.data().filter((row) => row.isSelected);

/** The rows to act on; none while only a part of "all" is loaded. */
export const selectionOf = (model: TableModel): TableRow[] =>
  model.lazyLoader?.lacksSelected ? [] : selectedRows(model);

export function toggleRow(model: TableModel, row: TableRow): void {
  if (model.lazyLoader?.lacksSelected) return;
  model.allItemsSelected = false;
  row.isSelected = !row.isSelected;
  model.lastSelectedItem = selectedRows(model).length ? row : undefined;
}

export function toggleAll(model: TableModel): void {
  model.lastSelectedItem = undefined;
  model.allItemsSelected = !model.allItemsSelected;
  for (const row of model.data()) row.isSelected = model.allItemsSelected;
  if (model.lazyLoader?.lacksSelected) model.lazyLoader.loadNextBatch();
}

/** Adds the rows between the anchor and this one. The anchor stays where it is. */
export function selectRange(model: TableModel, row: TableRow): void {
  const anchor = model.lastSelectedItem;
  if (!anchor || anchor.id === row.id) return toggleRow(model, row);
  const rows = model.data();
  const [from, to] = [anchor, row].map(({ id }) => rows.findIndex((other) => other.id === id));
  if (from < 0 || to < 0) return;
  for (const each of to > from ? rows.slice(from + 1, to + 1) : rows.slice(to, from)) each.isSelected = true;
}
