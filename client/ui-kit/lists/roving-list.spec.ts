/*
 * Drives RovingListDirective from outside, through key events on the focused element and changes
 * to the host's signals. setUp draws the host and focuses the first tab stop; press then starts
 * wherever the previous key left the focus, so the keys of a test form one path. Besides its two
 * usable controls, a row has a disabled and an invisible button, which the arrow keys must pass
 * over.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';

import { RovingListDirective } from './roving-list.directive';

@Component({
  imports: [RovingListDirective],
  template: `
    <ul appRovingList [dir]="direction()">
      @for (name of names(); track name) {
        <li>
          <a href="#" [attr.aria-current]="name === 'b' ? 'page' : null">{{ name }}</a>
          <button type="button" disabled>off</button>
          <button type="button" style="visibility: hidden">hidden</button>
          <button type="button">{{ name }} menu</button>
        </li>
      }
    </ul>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class HostComponent {
  readonly names = signal(['a', 'b', 'c']);
  readonly direction = signal('ltr');
}

describe('RovingListDirective', () => {
  // A link or button without a tabindex reports 0 too, so this also finds controls that the list
  // failed to take out of the Tab order.
  const stops = () =>
    [...document.querySelectorAll<HTMLElement>('ul :is(a, button)')].filter((one) => one.tabIndex === 0);
  const press = (key: string) => {
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    return document.activeElement!.textContent;
  };

  async function setUp() {
    const fixture = TestBed.createComponent(HostComponent);
    await fixture.whenStable();
    stops()[0].focus();
    return { fixture, host: fixture.componentInstance };
  }

  it('is one tab stop that begins at the current row and follows the arrow keys', async () => {
    const { fixture, host } = await setUp();
    expect(stops().map(({ textContent }) => textContent)).toEqual(['b']);
    const keys = ['ArrowRight', 'ArrowDown', 'ArrowDown', 'Home', 'End'];
    // Right stays in the row; Down goes to the first control of the next one, hence c and not c
    // menu, and stops at the last row.
    expect(keys.map(press)).toEqual(['b menu', 'c', 'c', 'a', 'c']);
    host.direction.set('rtl');
    host.names.set(['a', 'b', 'c', 'd']);
    await fixture.whenStable();
    expect(press('ArrowLeft')).toBe('c menu');
    expect(stops()).toEqual([document.activeElement]);
  });

  it('moves in both directions where rows lie side by side', async () => {
    const { fixture, host } = await setUp();
    host.names.set(['a', 'b', 'c', 'd', 'e']);
    await fixture.whenStable();
    const list = document.querySelector('ul')!;
    Object.assign(list.style, { display: 'grid', gridTemplateColumns: '1fr 1fr' });
    const keys = ['ArrowDown', 'ArrowLeft', 'ArrowUp', 'ArrowRight', 'ArrowRight', 'ArrowDown'];
    // Two columns give a b, c d, e: Down from b lands on d, and Right runs on from a menu into b.
    expect(keys.map(press)).toEqual(['d', 'c', 'a', 'a menu', 'b', 'd']);
    host.names.set(['a', 'b', 'c', 'd']);
    await fixture.whenStable();
    // Without e, nothing lies below c.
    expect(['ArrowLeft', 'ArrowDown'].map(press)).toEqual(['c', 'c']);
  });

  it('keeps the focus when its row goes, and takes none that has left', async () => {
    const { fixture, host } = await setUp();
    host.names.set(['a', 'c']);
    await fixture.whenStable();
    // c has moved up to the place that b had.
    expect(document.activeElement!.textContent).toBe('c');
    stops()[0].blur();
    host.names.set(['a']);
    await fixture.whenStable();
    expect(document.activeElement).toBe(document.body);
    expect(stops()).toHaveLength(1);
  });
});
