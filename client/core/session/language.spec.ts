/*
 * Runs the store and the parser for texts inside the real translation service. The first test
 * replaces the library's store, the other two its parser, and each sets its texts directly instead
 * of loading them.
 */
import { TestBed } from '@angular/core/testing';
import {
  provideTranslateParser,
  provideTranslateService,
  TranslateService,
  TranslateStore,
} from '@ngx-translate/core';
import { TextParser, TextStore } from './language';

it('translates keys, and leaves a name alone that every object has a member of', () => {
  TestBed.configureTestingModule({
    providers: [provideTranslateService(), { provide: TranslateStore, useClass: TextStore }],
  });
  const translate = TestBed.inject(TranslateService);
  translate.setTranslation('en', { 'label.back': 'Back' });
  translate.use('en');
  // Plain objects answer to these names through their prototype. The last one also tries a path
  // with a dot, from one object into the next.
  const names = ['valueOf', 'constructor', '__proto__', '__proto__.hasOwnProperty'];
  expect(['label.back', ...names].map((text): unknown => translate.instant(text))).toEqual([
    'Back',
    ...names,
  ]);
});

it('gives a noun the form that its number asks for', () => {
  TestBed.configureTestingModule({
    providers: [provideTranslateService({ parser: provideTranslateParser(TextParser) })],
  });
  const translate = TestBed.inject(TranslateService);
  translate.setTranslation('ar', { votes: '{{count}} {{صوت|أصوات|صوتًا}}' });
  translate.use('ar');
  // Arabic counts 3 and 103 as "few", which takes the second form, and 11 as "many", which takes
  // the third; 1 and 100 take the first.
  expect([1, 3, 11, 100, 103].map((count): unknown => translate.instant('votes', { count }))).toEqual([
    '1 صوت',
    '3 أصوات',
    '11 صوتًا',
    '100 صوت',
    '103 أصوات',
  ]);
  translate.setTranslation('en', { votes: '{{count}} {{vote|votes}}' });
  translate.use('en');
  // With two forms, only exactly 1 takes the first, so 0 reads "votes".
  const english = [0, 1, 2].map((count): unknown => translate.instant('votes', { count }));
  expect(english).toEqual(['0 votes', '1 vote', '2 votes']);
});

it('sets a value apart that runs against its text, but no address', () => {
  TestBed.configureTestingModule({
    providers: [provideTranslateService({ parser: provideTranslateParser(TextParser) })],
  });
  const translate = TestBed.inject(TranslateService);
  translate.setTranslation('ar', { file: '{{count}}: حُذف {{name}}', by: 'عدّله {{first}} {{last}}' });
  translate.setTranslation('en', { file: '{{name}} was deleted' });
  const say = (language: string, key: string, values: object): unknown => {
    translate.use(language);
    return translate.instant(key, values);
  };
  expect([
    say('ar', 'file', { count: 1, name: '2026 report (2).pdf' }),
    say('ar', 'file', { count: 1, name: 'https://norrvik.example/a' }),
    say('ar', 'by', { first: 'Lene', last: '{{first}}' }),
    say('en', 'file', { name: 'تقرير (2).pdf' }),
    say('en', 'file', { name: 'Report.pdf' }),
  ]).toEqual([
    '1: حُذف \u20682026 report (2).pdf\u2069',
    '1: حُذف https://norrvik.example/a',
    'عدّله \u2068Lene {{first}}\u2069',
    '\u2068تقرير (2).pdf\u2069 was deleted',
    'Report.pdf was deleted',
  ]);
});
