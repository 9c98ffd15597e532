import { TestBed } from '@angular/core/testing';
import { provideTranslateService, TranslateService, TranslateStore } from '@ngx-translate/core';
import { TextStore } from './language';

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
