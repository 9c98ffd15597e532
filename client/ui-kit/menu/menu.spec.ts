import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { provideTranslateService } from '@ngx-translate/core';
import { userEvent } from 'vitest/browser';

import { dropStraySecondClicks } from '../overlay/second-clicks';

import { MenuHeaderComponent, MenuItemComponent } from './menu-item.component';
import { MenuSelectableItemComponent, MenuSelectionListComponent } from './menu-selection-list.component';
import { MenuComponent } from './menu.component';
import { MenuDirective } from './menu.directive';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [
    MenuComponent,
    MenuDirective,
    MenuHeaderComponent,
    MenuItemComponent,
    MenuSelectableItemComponent,
    MenuSelectionListComponent,
  ],
  template: `
    @if (isShown()) {
      <button id="trigger" [appMenu]="menu">Menu</button>
      <div id="row" class="highlightOnRightClick" [contextMenu]="menu">Row</div>
      <button id="empty" [appMenu]="empty">Nothing</button>
      <app-menu #menu>
        <app-menu-header>Actions</app-menu-header>
        @if (true) {
          <app-menu-item id="act" (action)="log.push('act')">Act</app-menu-item>
        }
        <app-menu-item id="disabled" [disabled]="true" (action)="log.push('disabled')">No</app-menu-item>
        <app-menu-selection-list (valueChanged)="log.push($event)">
          <app-menu-selectable-item id="a" value="a" [selected]="true">A</app-menu-selectable-item>
          <app-menu-selectable-item id="b" value="b">B</app-menu-selectable-item>
        </app-menu-selection-list>
      </app-menu>
      <app-menu #empty />
    }
  `,
})
class HostComponent {
  readonly isShown = signal(true);
  readonly log: string[] = [];
}

describe('menus', () => {
  const find = (selector: string) => document.querySelector<HTMLElement>(selector);
  const isOpen = () => find('[role="menu"]') !== null;

  async function setUp() {
    TestBed.configureTestingModule({ providers: [provideTranslateService()] });
    const fixture = TestBed.createComponent(HostComponent);
    document.body.append(fixture.nativeElement);
    await fixture.whenStable();
    return { fixture, log: fixture.componentInstance.log };
  }

  it('closes after an entry, but not after a choice, and ignores disabled entries', async () => {
    const { fixture, log } = await setUp();
    find('#trigger')!.click();
    expect(find('#trigger')!.classList).toContain('active');
    find('#disabled')!.click();
    find('#b')!.click();
    await fixture.whenStable();
    expect(['#a', '#b'].map((id) => find(id)!.getAttribute('aria-checked'))).toEqual(['false', 'true']);
    expect(isOpen()).toBe(true);
    find('#act')!.click();
    expect(isOpen()).toBe(false);
    expect(log).toEqual(['b', 'act']);
  });

  it('takes a double click for one, and hands nothing on to what lies behind', async () => {
    const { log } = await setUp();
    dropStraySecondClicks();
    const behind: Element[] = [];
    document.addEventListener('click', ({ target }) => behind.push(target as Element));
    await userEvent.dblClick(find('#trigger')!);
    expect(isOpen()).toBe(true);
    behind.length = 0;
    await userEvent.dblClick(find('#act')!);
    expect(isOpen()).toBe(false);
    expect(log).toEqual(['act']);
    expect(behind).toHaveLength(1);

    // Two quick clicks to leave the menu and press what lies behind it are both meant.
    find('#trigger')!.click();
    await userEvent.dblClick(find('.context-menu-backdrop')!, { position: { x: 300, y: 300 } });
    expect(isOpen()).toBe(false);
    expect(behind.at(-1)!.matches('.context-menu-backdrop')).toBe(false);
  });

  it('is used with the keyboard and gives the focus back', async () => {
    const { log } = await setUp();
    const press = (key: string) =>
      document.activeElement!.dispatchEvent(
        new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
      );
    find('#trigger')!.focus();
    find('#trigger')!.click();
    expect(document.activeElement?.id).toBe('act');
    press('ArrowUp');
    expect(document.activeElement?.id).toBe('b');
    press('ArrowDown');
    press('Enter');
    expect(log).toEqual(['act']);
    expect(document.activeElement?.id).toBe('trigger');
    find('#trigger')!.click();
    press('Escape');
    expect(isOpen()).toBe(false);
  });

  it('tints the row of a right click until the menu closes, and leaves Ctrl to the browser', async () => {
    await setUp();
    const row = find('#row')!;
    const rightClick = (ctrlKey: boolean) =>
      row.dispatchEvent(
        new MouseEvent('contextmenu', { bubbles: true, cancelable: true, clientX: 400, ctrlKey }),
      );
    expect(rightClick(true)).toBe(true);
    expect(isOpen()).toBe(false);
    expect(rightClick(false)).toBe(false);
    expect(row.style.background).toContain('--main-grey-black-700');
    find('.context-menu-backdrop')!.click();
    expect(row.style.background).toBe('');
  });

  it('hides the trigger of an empty menu and goes away with its screen', async () => {
    const { fixture } = await setUp();
    expect(find('#empty')!.style.display).toBe('none');
    expect(find('#trigger')!.style.display).toBe('');
    find('#trigger')!.click();
    fixture.componentInstance.isShown.set(false);
    await fixture.whenStable();
    expect(isOpen()).toBe(false);
  });
});
