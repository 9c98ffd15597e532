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
  expect([1, 3, 11, 100, 103].map((count): unknown => translate.instant('votes', { count }))).toEqual([
    '1 صوت',
    '3 أصوات',
    '11 صوتًا',
    '100 صوت',
    '103 أصوات',
  ]);
  translate.setTranslation('en', { votes: '{{count}} {{vote|votes}}' });
  translate.use('en');
  const english = [0, 1, 2].map((count): unknown => translate.instant('votes', { count }));
  expect(english).toEqual(['0 votes', '1 vote', '2 votes']);
});
