/*
 * Runs LayerHistory on a fake browser history and checks three things: which layers were asked to
 * close, which steps reached the page's listener, and which address is left. Each test starts on
 * /b at entry 1, with /a at entry 0 behind it. Steps end asynchronously, so the helpers wait for
 * them before a test goes on.
 */
import { type LocationChangeEvent, PlatformLocation } from '@angular/common';
import { TestBed } from '@angular/core/testing';
import { BackLayers } from '@kit/overlay/back-layers';
import { LayerHistory } from './layer-history';

/** A browser's history whose steps take a moment, as in a real one. */
class FakeBrowser {
  entries: { state: any; hash: string }[] = [{ state: null, hash: '#/a' }];
  at = 0;
  pop?: (event: LocationChangeEvent) => void;

  readonly pathname = '/';
  get hash() {
    return this.entries[this.at].hash;
  }
  /**
   * The hash alone, so that an address read here can be written back as an entry's hash.
   */
  get href() {
    return this.hash;
  }
  getState = () => this.entries[this.at].state;
  onHashChange = () => () => undefined;
  onPopState = (pop: (event: LocationChangeEvent) => void) => {
    this.pop = pop;
    return () => undefined;
  };
  pushState(state: unknown, _title: string, hash: string) {
    // A push drops the entries ahead: at entry 1 of 0 to 3, it keeps 0 and 1 and adds a new 2.
    this.entries = [...this.entries.slice(0, this.at + 1), { state, hash }];
    this.at++;
  }
  replaceState(state: unknown, _title: string, hash: string) {
    this.entries[this.at] = { state, hash };
  }
  historyGo(by: number) {
    setTimeout(() => {
      // A step beyond either end does nothing and sends no event.
      if (!this.entries[this.at + by]) return;
      this.at += by;
      this.pop!({ type: 'popstate', state: this.getState() });
    });
  }
}

async function setUp() {
  const browser = new FakeBrowser();
  TestBed.configureTestingModule({
    providers: [LayerHistory, { provide: PlatformLocation, useValue: browser }],
  });
  const history = TestBed.inject(LayerHistory);
  const shown: string[] = [];
  history.onPopState(() => shown.push(browser.hash));
  // Marks the first entry with its place; a step back to an unmarked entry would count as a typed
  // address.
  history.replaceState(null, '', '/a', '');
  const layers = TestBed.inject(BackLayers);
  const settle = async () => {
    // One step can set off others: the pop, a timer that settles the layers, then a step forward
    // again.
    for (let turn = 0; turn < 6; turn++) await new Promise((resolve) => setTimeout(resolve));
  };
  const step = (by = -1) => {
    browser.historyGo(by);
    return settle();
  };
  const visit = async (path: string) => {
    history.pushState(null, '', path, '');
    await settle();
  };
  await visit('/b');
  const asked: string[] = [];
  const open = (name: string, stays = false) => {
    const close = layers.open(() => {
      asked.push(name);
      if (!stays) close();
    });
    return close;
  };
  return { browser, history, step, visit, open, asked, shown };
}

it('gives each step back to the topmost layer, and then to the page', async () => {
  const { step, open, asked, shown } = await setUp();
  open('dialog');
  open('question');
  await step();
  await step();
  expect([asked, shown]).toEqual([['question', 'dialog'], []]);
  await step();
  expect(shown).toEqual(['#/a']);
});

it('keeps the page under a layer that stays, however far the step goes', async () => {
  const { browser, step, open, asked, shown } = await setUp();
  const close = open('form', true);
  // The step by -2 lands on entry 0, that of /a, and is answered with two steps forward to entry
  // 2.
  for (const by of [-1, -2, -1]) await step(by);
  expect([asked, shown, browser.hash]).toEqual([['form', 'form', 'form'], [], '#/b']);
  close();
  await step();
  expect(shown).toEqual(['#/a']);
});

it('passes over the entries of layers that closed in another way, or gives them to the next page', async () => {
  const { browser, step, visit, open, shown } = await setUp();
  open('dialog')();
  await step();
  expect(shown).toEqual(['#/a']);
  await step(1);
  // Empties the array in place, because the listener keeps pushing to this one.
  shown.length = 0;

  const close = open('dialog');
  open('question')();
  close();
  // The layers left entries 2 and 3 unused. The page takes over 3, so a step back meets 2, which
  // still has the address of /b.
  await visit('/c');
  await step();
  expect([shown, browser.hash]).toEqual([['#/b'], '#/b']);
});

it('keeps the address that the page was given under a layer', async () => {
  const { browser, history, step, open, shown } = await setUp();
  open('dialog');
  history.replaceState(null, '', '/b2', '');
  // Entry 1 still had /b; the new address is written to it once the dialog has closed.
  await step();
  expect([shown, browser.hash]).toEqual([[], '#/b2']);
});

it('passes over a page that is shown already, and leaves no wrong address where the browser has no earlier one', async () => {
  const { browser, history, step, visit, open, shown } = await setUp();
  await visit('/c');
  history.replaceState(null, '', '/b', '');
  await step();
  expect([shown, browser.hash]).toEqual([['#/a'], '#/a']);

  open('dialog')();
  history.replaceState(null, '', '/d', '');
  // Entry 0 belongs to the same page, so it is given /d, and the further step back finds no entry.
  await step();
  expect([shown, browser.hash]).toEqual([['#/a'], '#/d']);
});

it('leads back to a page that took the place of another after its layers had closed', async () => {
  const { history, step, visit, open, shown } = await setUp();
  open('step')();
  history.replaceState(null, '', '/c', '');
  // Entry 2 now holds the address /c, so /d and /e must each be pushed as entry 3 instead of
  // replacing it.
  for (const path of ['/d', '/e']) {
    await visit(path);
    await step();
  }
  await step();
  expect(shown).toEqual(['#/c', '#/c', '#/a']);
});
