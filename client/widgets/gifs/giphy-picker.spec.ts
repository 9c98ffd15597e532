/*
 * Tests the GIF picker with a fake service and a fake clock. Each request the picker makes is
 * recorded along with a subject, through which the test answers when it chooses, late or with an
 * error. `wait` moves the clock and lets Angular render, so the pause before a request passes
 * without real delay.
 */
import { TestBed } from '@angular/core/testing';
import { ApiError } from '@core/request/api-error';
import { provideTranslateService } from '@ngx-translate/core';
import { Subject } from 'rxjs';

import { GiphyPickerComponent } from './giphy-picker.component';
import { type GifResult, GiphyService } from './giphy.service';

const rendition = { url: 'data:,', width: '10', height: '10' };
/**
 * The ids differ by index, but all GIFs of a page share one name, which `shown` later reads from
 * the images.
 */
const page = (name: string, length: number): GifResult[] =>
  Array.from({ length }, (_, index) => ({
    id: name + index,
    gif: { name, preview: rendition, full: rendition },
  }));

function show() {
  const requests: { asked: string; answer: Subject<GifResult[] | ApiError> }[] = [];
  const search = (term: string, offset: number) => {
    requests.push({ asked: `${term} ${offset}`, answer: new Subject() });
    return requests.at(-1)!.answer;
  };
  // Recorded as a search for "trending", so one list holds both kinds of request in order.
  const trending = (offset: number) => search('trending', offset);
  TestBed.configureTestingModule({
    providers: [provideTranslateService(), { provide: GiphyService, useValue: { search, trending } }],
  });
  const fixture = TestBed.createComponent(GiphyPickerComponent);
  const element: HTMLElement = fixture.nativeElement;
  element.style.cssText = 'width: 400px; height: 200px';
  // The first tick runs pending effects, which start the pause timer; otherwise the clock would
  // move before there is a timer. The second renders the outcome.
  const wait = (ms: number) => {
    TestBed.tick();
    vi.advanceTimersByTime(ms);
    TestBed.tick();
  };
  return {
    element,
    requests,
    wait,
    type: (term: string) => fixture.componentRef.setInput('searchTerm', term),
    // Answers the newest request unless another is given.
    answer(result: GifResult[] | ApiError, request = requests.at(-1)!) {
      request.answer.next(result);
      wait(0);
    },
    shown: () => [...element.querySelectorAll('img')].map(({ alt }) => alt),
  };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('pages on although an element lacks a rendition, and asks for a failed page again', () => {
  const { element, requests, wait, answer, shown } = show();
  wait(500);
  // Fifty results but 49 GIFs: the next offset must still be 50.
  answer([{ id: 'incomplete' }, ...page('first', 49)]);
  const scroller = element.querySelector('.scroller')!;
  scroller.scrollTop = scroller.scrollHeight;
  scroller.dispatchEvent(new Event('scroll'));
  wait(500);
  answer(new ApiError());
  element.querySelector<HTMLElement>('app-load-failed button')!.click();
  wait(500);
  answer(page('second', 3));
  // The last page held 3 of 50 results, so this scroll must not cause a fourth request.
  scroller.dispatchEvent(new Event('scroll'));
  wait(500);
  expect(requests.map(({ asked }) => asked)).toEqual(['trending 0', 'trending 50', 'trending 50']);
  // 49 from the first page and 3 from the second.
  expect(shown()).toHaveLength(52);
});

it('asks once for a burst of keys, and drops the answer to an earlier term at once', () => {
  const { requests, wait, type, answer, shown } = show();
  wait(500);
  // Each key comes 100 ms after the one before and restarts the pause of 500 ms. The answer to the
  // first request arrives in between and must not show.
  for (const term of ['s', 'su', 'sun']) {
    type(term);
    wait(100);
    answer(page('late', 2), requests[0]);
  }
  // Together with the last 100 ms of the loop this completes the pause after "sun".
  wait(400);
  answer(page('sun', 1));
  expect([requests.map(({ asked }) => asked), shown()]).toEqual([['trending 0', 'sun 0'], ['sun']]);
});
