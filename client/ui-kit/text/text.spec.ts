/*
 * Checks the text pipes and the link directive. Sizes, dates and group names need no Angular
 * set-up, so their pipes are created directly and called with fixed values. Links and translations
 * are drawn in a host component, because what counts there is the DOM that results from the
 * escaping.
 */
import { ChangeDetectionStrategy, Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { provideTranslateService, TranslateService } from '@ngx-translate/core';

import { ContactGroupNamePipe } from './contact-group-name.pipe';
import { ConvertSizePipe } from './convert-size.pipe';
import { DateDiffPipe } from './date-diff.pipe';
import { LinkifyDirective } from './linkify.directive';
import { SafeTranslatePipe } from './safe-translate.pipe';

it('writes sizes with their unit', () => {
  const pipe = new ConvertSizePipe();
  // A bare number counts KB, so 1024 is 1 MB and 1024 ** 5 is 1024 PB, the largest unit here. 1536
  // is 1.5 MB, which rounds to 2 unless a decimal is asked for.
  const sizes = [0, 0.4, -3, 1023, 1024, 1536, 1048576, 'none', '12.9 KB', Infinity, 1024 ** 5];
  expect(sizes.map((size) => pipe.transform(size))).toEqual([
    '0 KB',
    '1 KB',
    '1 KB',
    '1023 KB',
    '1 MB',
    '2 MB',
    '1 GB',
    '-',
    '12 KB',
    '-',
    '1024 PB',
  ]);
  expect(pipe.transform(1536, 1)).toBe('1.5 MB');
});

it('tells how far dates lie apart, by the calendar', () => {
  const pipe = new DateDiffPipe();
  // Months count from 0: this is noon on Tuesday, 10 March 2026, in local time.
  const reference = new Date(2026, 2, 10, 12);
  const hoursLater = (hours: number) => new Date(reference.getTime() + hours * 3_600_000);
  // 01:00 on the same day, so the calendar check gives 0 before any difference is taken.
  expect(pipe.transform(hoursLater(-11), false, reference)).toBe(0);
  expect(pipe.transform(hoursLater(36), false, reference)).toBe(1.5);
  // -1.5 days, cut towards zero rather than rounded down to -2.
  expect(pipe.transform(hoursLater(-36), true, reference)).toBe(-1);
  // Thursday of the same week, whether weeks begin on Sunday or Monday.
  expect(pipe.transform(hoursLater(48), false, reference, 'weeks')).toBe(0);
});

it('shortens the names of contact groups', () => {
  const pipe = new ContactGroupNamePipe();
  expect(['', '🚀 launch', 'a🚀', 'works council', 'x'].map((name) => pipe.transform(name))).toEqual([
    undefined,
    '🚀',
    'A',
    'WO',
    'X',
  ]);
});

it('shows what others wrote as text, with links that open outside', async () => {
  @Component({
    changeDetection: ChangeDetectionStrategy.OnPush,
    imports: [LinkifyDirective, SafeTranslatePipe],
    template: `<p [appLinkify]="text"></p>
      <i>{{ 'greeting' | safeTranslate: { name: text } }}</i>`,
  })
  class HostComponent {
    readonly text = '<b>R&D</b> see https://example.org/a?b=1&c=2';
  }
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  const translate = TestBed.inject(TranslateService);
  translate.setTranslation('en', { greeting: 'Hi {{name}}' });
  translate.use('en');
  const fixture = TestBed.createComponent(HostComponent);
  await fixture.whenStable();
  const element: HTMLElement = fixture.nativeElement;
  expect(element.querySelector('b')).toBeNull();
  expect(element.querySelector('p')!.textContent).toBe(fixture.componentInstance.text);
  expect(element.querySelector('a')).toMatchObject({
    href: 'https://example.org/a?b=1&c=2',
    target: '_blank',
  });
  // The interpolation writes the pipe's result as text, not as markup, so the entities themselves
  // can be read here.
  expect(element.querySelector('i')!.textContent).toContain('Hi &lt;b&gt;R&amp;D');
});
