import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { BrowserSupportService } from '@core/services/browser-support.service';

import { ClickOutsideDirective } from './click-outside.directive';
import { DoubleClickHandlerDirective } from './double-click-handler.directive';
import { ObserveVisibilityDirective } from './observe-visibility.directive';
import { TouchHandlerDirective } from './touch-handler.directive';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [
    ClickOutsideDirective,
    DoubleClickHandlerDirective,
    ObserveVisibilityDirective,
    TouchHandlerDirective,
  ],
  template: `
    <div
      id="touched"
      appTouchHandler
      appDoubleClickHandler
      (appClickOutside)="log('outside ' + $event.type)"
      (onLeftSwipe)="log('left')"
      (onRightSwipe)="log('right')"
      (onLongClick)="log('long')"
      (doubleClicked)="log('double')"
    >
      <button (click)="isThere.set(false)">Inside</button>
      <input type="range" aria-label="Volume" />
      <p role="dialog" aria-label="Files"></p>
      <p id="wide" style="width: 50px; overflow: auto; white-space: nowrap">wider than its place</p>
      @if (isThere()) {
        <i>Gone after the click</i>
      }
    </div>
    <div id="scroller" style="height: 50px; overflow: auto">
      <div style="height: 500px"></div>
      <p appObserveVisibility (visible)="log('visible')">Below</p>
    </div>
  `,
})
class HostComponent {
  readonly isThere = signal(true);
  readonly entries: string[] = [];

  log(entry: string): void {
    this.entries.push(entry);
  }

  take(): string[] {
    return this.entries.splice(0);
  }
}

async function setUp(isMobileBrowser: boolean) {
  TestBed.configureTestingModule({
    providers: [{ provide: BrowserSupportService, useValue: { isMobileBrowser } }],
  });
  const fixture = TestBed.createComponent(HostComponent);
  document.body.append(fixture.nativeElement);
  await fixture.whenStable();
  const element = (fixture.nativeElement as HTMLElement).querySelector<HTMLElement>('#touched')!;
  const touch = (type: string, screenX = 0, screenY = 0, target = element) => {
    const touches = [new Touch({ identifier: 1, target, screenX, screenY })];
    const event = new TouchEvent(type, { changedTouches: touches, touches, cancelable: true, bubbles: true });
    target.dispatchEvent(event);
    return event.defaultPrevented;
  };
  return { fixture, host: fixture.componentInstance, element, touch };
}

afterEach(() => vi.useRealTimers());

it('tells swipes, scrolling and long presses apart', async () => {
  const { host, element, touch } = await setUp(true);
  vi.useFakeTimers();
  const swipe = (x: number, y: number, target = element) => {
    touch('touchstart', 100, 100, target);
    const keepsPage = touch('touchmove', 100 + x, 100 + y, target);
    vi.advanceTimersByTime(600);
    touch('touchend', 100 + x, 100 + y, target);
    return [keepsPage, ...host.take()];
  };
  expect(swipe(-60, 10)).toEqual([true, 'left']);
  expect(swipe(50, 1)).toEqual([true, 'right']);
  expect(swipe(-25, 1), 'a slip').toEqual([true]);
  expect(swipe(0.5, 0), 'a tap').toEqual([false]);
  expect(swipe(-60, 90)).toEqual([false]);
  expect(swipe(-60, 0, element.querySelector('input')!), 'a slider').toEqual([false]);
  const [dialog, wide] = element.querySelectorAll('p');
  expect(swipe(-60, 0, dialog), 'a dialog over the page').toEqual([false]);
  expect(swipe(-60, 0, wide), 'what scrolls to the side').toEqual([false]);
  touch('touchstart', 100, 100, wide);
  vi.advanceTimersByTime(500);
  touch('touchend', 100, 100, wide);
  expect(host.take()).toEqual(['long']);
  element.dir = 'rtl';
  expect(swipe(-60, 10)).toEqual([true, 'right']);

  touch('touchstart', 100, 100);
  vi.advanceTimersByTime(499);
  expect(host.take()).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(touch('touchend', 60, 100), 'no click follows').toBe(true);
  expect(host.take()).toEqual(['long']);
  expect(touch('touchend', 60, 100)).toBe(false);
});

it('leaves touches alone outside of mobile browsers', async () => {
  const { host, touch, element } = await setUp(false);
  touch('touchstart', 100, 100);
  touch('touchend', 0, 100);
  expect(host.take()).toEqual([]);
  expect(element.dispatchEvent(new MouseEvent('contextmenu', { cancelable: true }))).toBe(true);
});

it('makes a double click of two clicks within half a second, and hears clicks elsewhere', async () => {
  const { host, element, fixture } = await setUp(false);
  vi.useFakeTimers();
  const clickAfter = (milliseconds: number) => {
    vi.advanceTimersByTime(milliseconds);
    element.click();
    return host.take();
  };
  expect([0, 300, 600, 600, 499].map(clickAfter)).toEqual([[], ['double'], [], [], ['double']]);
  vi.useRealTimers();

  element.querySelector('i')!.addEventListener('click', (event) => (event.target as Element).remove());
  element.querySelector('i')!.click();
  host.take();
  document.body.click();
  fixture.nativeElement.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }));
  expect(host.take()).toEqual(['outside click', 'outside contextmenu']);
});

it('reports an element once when it comes into view', async () => {
  const { host, fixture } = await setUp(false);
  const scroller = (fixture.nativeElement as HTMLElement).querySelector('#scroller')!;
  // An observer that is younger than the directive's hears of the same drawing after it.
  const drawn = () =>
    new Promise<void>((resolve) => {
      const observer = new IntersectionObserver(() => {
        observer.disconnect();
        resolve();
      });
      observer.observe(scroller.querySelector('p')!);
    });
  const reports = async (top: number) => {
    scroller.scrollTop = top;
    await drawn();
    return host.take();
  };
  expect(await reports(0)).toEqual([]);
  scroller.scrollTop = 500;
  await vi.waitFor(() => expect(host.take()).toEqual(['visible']));
  expect([await reports(0), await reports(500)]).toEqual([[], []]);
});
