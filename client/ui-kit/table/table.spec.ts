import { TestBed } from '@angular/core/testing';
import { CloudFile } from '@core/models/files/cloud-file';
import { ApiError } from '@core/request/api-error';
import { provideTranslateService } from '@ngx-translate/core';
import { of, Subject } from 'rxjs';
import { userEvent } from 'vitest/browser';

import { rememberFocus } from '../overlay/focus-return';
import { FilePreviews } from './file-previews';
import { LazyTableLoader } from './lazy-table-loader';
import { SimpleTableComponent } from './simple-table.component';
import { TableModel, TableNameColumnImageTypes, TableRow, TableSorting } from './table-model';
import { TableNameCellComponent } from './table-name-cell.component';
import { TableComponent } from './table.component';
import { WholeListLoader } from './whole-list-loader';

interface Item {
  id: number;
}

const range = (from: number, count: number): Item[] =>
  Array.from({ length: count }, (_, index) => ({ id: from + index }));

class Loader extends LazyTableLoader<Item> {
  readonly requests: { offset: number; answer: Subject<Item[] | ApiError> }[] = [];
  readonly actions: string[] = [];
  readonly model: TableModel = new TableModel({
    lazyLoader: this,
    predefinedColumns: { nameColumn: { header: 'name', width: 100 } },
    buttons: ['edit', 'delete'].map((id) => ({
      id,
      displayString: id,
      callbackFn: (row) => this.actions.push(`${id} ${row.id}`),
    })),
    sorting: new TableSorting({
      header: 'by',
      list: [
        { text: 'id', criteria: 'id', criteriaKey: 'id', selected: true },
        { text: 'name', criteria: 'name', criteriaKey: 'name' },
      ],
    }),
    onRowClick: (row) => this.actions.push(`open ${row.id}`),
  });

  generateTableItemsViewModel(items: Item[]): TableRow[] {
    return items.map(({ id }) => new TableRow(id, {}, { name: `Item ${id}` }, ['delete']));
  }

  protected fetchPage(offset: number) {
    this.requests.push({ offset, answer: new Subject() });
    return this.requests.at(-1)!.answer;
  }
}

class WholeLoader extends WholeListLoader<Item> {
  listed = range(0, 80);
  readonly model: TableModel = new TableModel({ lazyLoader: this });

  generateTableItemsViewModel = (items: Item[]) => items.map(({ id }) => new TableRow(id, {}));
  protected fetchAll = () => of(this.listed);
  protected compare = (a: Item, b: Item) => a.id - b.id;
}

const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));

async function show(firstPage: Item[] | ApiError) {
  const loader = new Loader();
  const fixture = TestBed.createComponent(TableComponent);
  const element: HTMLElement = fixture.nativeElement;
  element.style.height = '400px';
  fixture.componentRef.setInput('model', loader.model);
  const settle = () =>
    frame()
      .then(frame)
      .then(() => fixture.whenStable());
  const table = {
    loader,
    element,
    settle,
    selection: [] as unknown[],
    offsets: () => loader.requests.map(({ offset }) => offset),
    row: (id: number) => element.querySelector<HTMLElement>(`[aria-rowindex="${id + 2}"]`)!,
    async answer(page: Item[] | ApiError) {
      loader.requests.at(-1)!.answer.next(page);
      await settle();
    },
    async scrollToRow(index: number) {
      element.querySelector('.body')!.scrollTop = index * 56;
      await settle();
    },
  };
  fixture.componentInstance.onSelect.subscribe((rows) => (table.selection = rows.map(({ id }) => id)));
  loader.initialize();
  await settle();
  await table.answer(firstPage);
  return table;
}

beforeEach(() => {
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
});
afterEach(() => vi.restoreAllMocks());

describe('table paging', () => {
  it('asks for one page at a time, for none when scrolling up and for none after an empty one', async () => {
    const table = await show(range(0, 75));
    await table.scrollToRow(10);
    expect(table.offsets()).toEqual([0]);
    await table.scrollToRow(45);
    await table.scrollToRow(50);
    expect(table.offsets()).toEqual([0, 75]);
    await table.answer(range(74, 6)); // one item has moved to this page since the first was sent
    await table.scrollToRow(48);
    expect(table.offsets()).toEqual([0, 75]);
    await table.scrollToRow(60);
    await table.answer([]);
    await table.scrollToRow(70);
    expect(table.offsets()).toEqual([0, 75, 80]);
  });

  it('offers a retry after a failed first page, and retries a later one on scrolling', async () => {
    const table = await show(new ApiError());
    expect(table.element.querySelector('app-spinner')).toBeNull();
    table.element.querySelector<HTMLElement>('app-load-failed button')!.click();
    await table.answer(range(0, 75));
    await table.scrollToRow(60);
    await table.answer(new ApiError());
    expect(table.offsets()).toEqual([0, 0, 75]);
    await table.scrollToRow(62);
    expect(table.offsets()).toEqual([0, 0, 75, 75]);
  });

  it('selects all only once the rest has been loaded, without any scrolling', async () => {
    const table = await show(range(0, 75));
    table.element.querySelector<HTMLElement>('.head input')!.click();
    await table.answer(range(75, 75));
    await table.answer(new ApiError());
    table.row(2).querySelector('input')!.click();
    expect([table.offsets(), table.selection]).toEqual([[0, 75, 150], []]);
    table.element.querySelector<HTMLElement>('app-load-failed button')!.click();
    await table.answer(range(150, 3));
    expect(table.selection).toHaveLength(153);
    table.row(2).querySelector('input')!.click();
    expect(table.selection).toHaveLength(152);
  });

  it('selects all of a long list that came whole', async () => {
    const table = await show(range(0, 200));
    Object.assign(table.loader, { fetchPage: () => null });
    table.element.querySelector<HTMLElement>('.head input')!.click();
    expect(table.selection).toHaveLength(200);
  });

  it('empties the selection at once on a reload, and drops the page that was on its way', async () => {
    const table = await show(range(0, 75));
    table.row(3).querySelector('input')!.click();
    expect(table.selection).toEqual([3]);
    table.element.querySelector<HTMLElement>('.head input')!.click();
    const late = table.loader.requests.at(-1)!;
    table.loader.search('x');
    expect(table.selection).toEqual([]);
    late.answer.next(range(75, 75));
    await table.answer(range(500, 2));
    expect(table.loader.model.data().map(({ id, isSelected }) => [id, isSelected])).toEqual([
      [500, false],
      [501, false],
    ]);
  });

  it('keeps the place and later ticks while a changed list loads anew', async () => {
    const table = await show(range(0, 75));
    await table.scrollToRow(60);
    await table.answer(range(75, 75));
    table.row(60).querySelector('input')!.click();
    table.loader.initialize(true);
    expect(table.selection).toEqual([]);
    table.row(61).querySelector('input')!.click();
    await table.answer(range(0, 75));
    expect(table.loader.model.data()).toHaveLength(150);
    await table.answer(range(75, 74));
    expect(table.loader.model.data()).toHaveLength(149);
    expect(table.selection).toEqual([61]);
  });

  it('brings nothing back that is removed while a changed list loads anew', async () => {
    const table = await show(range(0, 3));
    table.loader.initialize(true);
    const late = table.loader.requests.at(-1)!;
    table.loader.removeItems([{ id: 1 }]);
    late.answer.next(range(0, 3));
    expect(table.loader.model.data().map(({ id }) => id)).toEqual([0, 2]);
  });

  it('shows what a long list that comes whole has lost', () => {
    const loader = new WholeLoader();
    loader.initialize();
    loader.listed = range(1, 79);
    loader.reload();
    expect(loader.model.data()[0].id).toBe(1);
  });

  it('keeps "select all" over a new search where the list says so', async () => {
    const table = await show(range(0, 3));
    Object.assign(table.loader, { keepsSelectAll: true });
    table.element.querySelector<HTMLElement>('.head input')!.click();
    table.loader.search('x');
    expect(table.selection).toEqual([]);
    await table.answer(range(5, 2));
    expect(table.selection).toEqual([5, 6]);
  });

  it('loads on when every loaded row has been removed', async () => {
    const table = await show(range(0, 75));
    table.loader.removeItems(table.loader.items);
    await table.settle();
    expect(table.offsets()).toEqual([0, 0]);
  });

  it('draws a few dozen of 10,000 rows, and reaches the last by keyboard', async () => {
    const table = await show(range(0, 10_000));
    table.row(0).focus();
    await userEvent.keyboard('{End}{ArrowUp}{Enter}');
    expect(table.loader.actions).toEqual(['open 9998']);
    expect(table.element.querySelectorAll('.table-item').length).toBeLessThan(50);

    await table.scrollToRow(0);
    await userEvent.keyboard('{ArrowDown}{Enter}');
    expect(table.loader.actions.at(-1)).toBe('open 9999');
  });
});

describe('table selection and actions', () => {
  it.each([
    { ticks: [2, 5], shiftClicks: [9], selected: [2, 5, 6, 7, 8, 9] },
    { ticks: [7], shiftClicks: [3, 7], selected: [3, 4, 5, 6] },
    { ticks: [1, 1], shiftClicks: [4], selected: [4] },
  ])(
    'ticking $ticks and shift-clicking $shiftClicks selects $selected',
    async ({ ticks, shiftClicks, selected }) => {
      const table = await show(range(0, 12));
      for (const id of ticks) table.row(id).querySelector('input')!.click();
      for (const id of shiftClicks) table.row(id).dispatchEvent(new MouseEvent('click', { shiftKey: true }));
      expect([table.selection, table.loader.actions]).toEqual([selected, []]);
    },
  );

  it('keeps the selection when sorting on the client, and drops it when a selected item is filtered out', async () => {
    const table = await show(range(0, 5));
    for (const id of [1, 3]) table.row(id).querySelector('input')!.click();
    table.loader._applyFilterAndSorting(
      ({ id }) => id > 0,
      (a, b) => b.id - a.id,
    );
    expect(table.selection).toEqual([3, 1]);
    table.loader._applyFilterAndSorting(({ id }) => id > 1);
    expect(table.selection).toEqual([]);
  });

  it('selects, acts and sorts by keyboard', async () => {
    const table = await show(range(0, 5));
    table.row(0).focus();
    await userEvent.keyboard('{ArrowDown} {Shift>}{ArrowDown}{ArrowDown}{/Shift}');
    expect(table.selection).toEqual([1, 2, 3]);
    await table.settle();
    await userEvent.keyboard('{Tab}{Enter}{Enter}');
    expect(table.loader.actions).toEqual(['delete 3']);

    table.element.querySelector<HTMLElement>('app-table-sort-menu button')!.focus();
    await userEvent.keyboard('{Enter}{ArrowDown}{Enter}{End}{Enter}{Escape}');
    expect(table.loader.sorting).toEqual(['name_desc']);
  });

  it('goes on from the neighbour when the focused row is removed, also while a dialog has the focus', async () => {
    const table = await show(range(0, 6));
    const rowId = () => table.element.querySelector(':focus')?.textContent.match(/Item \d/)?.[0];
    table.row(1).focus();
    const returnFocus = rememberFocus(document);
    const dialog = document.createElement('dialog');
    document.body.append(dialog);
    dialog.show();
    table.loader.removeItems([{ id: 1 }, { id: 2 }]);
    await table.settle();
    returnFocus(dialog);
    dialog.remove();
    await expect.poll(rowId).toBe('Item 3');
    await userEvent.keyboard('{End}');
    table.loader.removeItems([{ id: 5 }]);
    await expect.poll(rowId).toBe('Item 4');
  });

  it('offers only the actions of the row in its context menu', async () => {
    const table = await show(range(0, 5));
    table.row(2).dispatchEvent(new MouseEvent('contextmenu'));
    expect(document.querySelector('[role="menu"]')!.textContent).toBe('delete');
    await userEvent.keyboard('{Enter}');
    expect(table.loader.actions).toEqual(['delete 2']);
  });
});

it('shows the type icon of a file whose preview has no key or cannot be decrypted', async () => {
  const preview$ = new Subject<string | null>();
  TestBed.configureTestingModule({
    providers: [{ provide: FilePreviews, useValue: { decryptPreview: () => preview$ } }],
  });
  const fixture = TestBed.createComponent(TableNameCellComponent);
  const picture = async () => {
    await fixture.whenStable();
    const shown = fixture.nativeElement.querySelector('img, svg');
    return shown && (shown.dataset.icon ?? 'preview');
  };
  const showFile = (keys: unknown[]) => {
    const item = Object.assign(new CloudFile(), { ext: 'pdf', base64preview: 'ab', encrypted: true, keys });
    const image = { type: TableNameColumnImageTypes.FileStorageImg };
    fixture.componentRef.setInput('row', new TableRow(1, { item }, { image }));
  };
  fixture.componentRef.setInput('column', { header: 'name', width: 100 });
  showFile([]);
  expect(await picture()).toBe('pdf');
  showFile([{}]);
  expect(await picture()).toBeNull();
  preview$.next('data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>');
  expect(await picture()).toBe('preview');
  preview$.next(null);
  expect(await picture()).toBe('pdf');
});

it('draws only the rows in view of a long simple table', async () => {
  const fixture = TestBed.createComponent(SimpleTableComponent);
  const element: HTMLElement = fixture.nativeElement;
  fixture.componentRef.setInput('items', range(0, 10_000));
  fixture.componentRef.setInput('headerItems', [{ key: 'id', val: 'Id' }]);
  fixture.componentRef.setInput('virtualized', true);
  await fixture.whenStable();
  element.scrollTop = 5000 * 40;
  await expect.poll(() => element.querySelector('[aria-rowindex="5002"]')?.textContent).toBe('5000');
  expect(element.querySelectorAll('[role="row"]').length).toBeLessThan(60);
});
