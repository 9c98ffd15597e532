import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import type { EmojiTable } from '@base/text/emoji-table';
import { DeveloperToolsService } from '@core/services/developer-tools.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { Store } from '@ngrx/store';
import { provideTranslateService } from '@ngx-translate/core';
import { BehaviorSubject, NEVER } from 'rxjs';
import { userEvent } from 'vitest/browser';

import { GiphyService } from '../gifs/giphy.service';
import { EmojiPickerComponent } from './emoji-picker.component';
import { EmojiSearchService } from './emoji-search.service';

/**
 * The order matters: the expected picks depend on it, and the lone emoji of the second category
 * lets a test cross a category border.
 */
const german: EmojiTable = [
  {
    category: 'people',
    emoji: [
      ['1f60a', 'lächelndes Gesicht mit lächelnden Augen'],
      ['2764', 'rotes Herz'],
      ['1f499', 'blaues Herz'],
      ['1faf6-1f3fb', 'Herz-Hände: helle Hautfarbe'],
    ],
  },
  { category: 'activities', emoji: [['2665', 'Herz']] },
];
/**
 * One entry, against five in German, so a result shows which table was loaded.
 */
const english: EmojiTable = [{ category: 'people', emoji: [['2764', 'red heart']] }];

async function setUp() {
  const userLanguage$ = new BehaviorSubject('de');
  const hasGifs = signal(true);
  // Chooses the table by the end of the address, so a change of language yields other names
  // without a server.
  const fetched = vi
    .spyOn(window, 'fetch')
    .mockImplementation(async (address) =>
      Response.json(`${address}`.endsWith('de.json') ? german : english),
    );
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: TolvarinService, useValue: { userLanguage$ } },
      { provide: DeveloperToolsService, useValue: { isFlagEnabled: () => true } },
      { provide: GiphyService, useValue: { isConfigured: true, trending: () => NEVER } },
      { provide: Store, useValue: { selectSignal: () => signal({ hasMarketplaceTool: hasGifs }) } },
    ],
  });
  const search = TestBed.inject(EmojiSearchService);
  // Clears the counts, so that sorting and the usage checks rest only on the picks of the running
  // test.
  search.emojiUsage = {};
  // The service fetches nothing until `load` is called; the poll below then waits for all five
  // German entries.
  search.load();
  await expect.poll(() => search.all().length).toBe(5);
  return { search, userLanguage$, hasGifs, fetched };
}

const codes = (emojis: { code: string }[]) => emojis.map(({ code }) => code);

describe('emoji search', () => {
  // In turn: case is ignored and a piece of a word suffices ("Gesicht"), word order is free,
  // underscore and comma separate words, a colon rules out any match, and separators alone leave
  // no word to look for.
  it.each([
    ['SICHT', ['1f60a']],
    ['lächeln gesicht', ['1f60a']],
    ['rot_herz,', ['2764']],
    ['hände:', []],
    [' -_, ', []],
  ])('finds for "%s": %s', async (query, expected) => {
    const { search } = await setUp();
    expect(codes(search.search(query))).toEqual(expected);
  });

  it('puts the most picked first, and the others in the order of their names', async () => {
    const { search } = await setUp();
    // Two picks for the hands and one for the red heart put these first. The other two have no
    // count and follow by name, "blaues Herz" before "Herz".
    for (const code of ['2764', '1faf6-1f3fb', '1faf6-1f3fb']) search.recordUsage(code);
    expect(codes(search.searchSorted('herz'))).toEqual(['1faf6-1f3fb', '2764', '1f499', '2665']);
  });

  it('uses English names for Arabic, and fetches them again after a failure', async () => {
    const { search, userLanguage$, fetched } = await setUp();
    // Must be queued before the language changes, because it rejects just the next fetch. The
    // reload after it gets the English table again.
    fetched.mockRejectedValueOnce(new TypeError('offline'));
    userLanguage$.next('ar');
    await expect.poll(search.hasFailed).toBe(true);
    search.load();
    await expect.poll(() => codes(search.search('heart'))).toEqual(['2764']);
  });
});

describe('emoji picker', () => {
  async function show() {
    const { hasGifs, search } = await setUp();
    const fixture = TestBed.createComponent(EmojiPickerComponent);
    const picked: string[] = [];
    fixture.componentInstance.onInsertEmoji.subscribe((emoji) => picked.push(emoji));
    await fixture.whenStable();
    // Waits after every key, so that the next one meets a picker that has already rendered the
    // last change. Returns the tag name of the body now shown, which tells the tabs apart.
    async function press(...keys: string[]) {
      for (const key of keys) {
        await userEvent.keyboard(key);
        await fixture.whenStable();
      }
      return fixture.nativeElement.querySelector('.body')?.localName;
    }
    return { picked, press, hasGifs, search };
  }

  it('walks through the results with Tab, around the ends, and forgets the highlight on a new search', async () => {
    const { picked, press, search } = await show();
    // Five presses of Enter in this test give three picks, since Enter without a highlight picks
    // nothing. In table order the matches run from ❤️ and 💙 to ♥️: Tab reaches the first,
    // Shift+Tab wraps to the last, and two more Tabs wrap to the first and on to the second.
    await press('herz', '{Enter}', '{Tab}{Enter}', '{Shift>}{Tab}{/Shift}{Enter}', '{Tab}{Tab}{Enter}');
    await press('{Backspace}', '{Enter}');
    expect(picked).toEqual(['❤️', '♥️', '💙']);
    expect(search.emojiUsage).toEqual({ 2764: 1, 2665: 1, '1f499': 1 });
  });

  it('moves through the full list with the arrow keys, across categories', async () => {
    const { picked, press } = await show();
    // Down enters the list, Right moves to its second emoji, and the next Down lands in the second
    // category.
    await press('{ArrowDown}', '{ArrowRight}{Enter}', '{ArrowDown}{Enter}');
    expect(picked).toEqual(['❤️', '♥️']);
  });

  it('cycles through its tabs with Tab, and leaves the GIFs when the organisation loses the tool', async () => {
    const { press, hasGifs } = await show();
    const bodies = [await press('{Tab}'), await press('{Tab}'), await press('{Tab}'), await press('{Tab}')];
    expect(bodies).toEqual(['app-giphy-picker', 'div', 'app-emoji-grid', 'app-giphy-picker']);
    hasGifs.set(false);
    // Shift on its own serves to let the picker settle and to read its body after the signal has
    // changed.
    expect([await press('{Shift}'), await press('{Tab}')]).toEqual(['app-emoji-grid', 'app-emoji-grid']);
  });
});
