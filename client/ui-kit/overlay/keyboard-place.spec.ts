import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { provideRouter } from '@angular/router';
import { provideTranslateService } from '@ngx-translate/core';

import { ButtonComponent } from '../button/button.component';
import { LabelInputComponent } from '../controls/label-input.component';
import { CardComponent } from '../panels/card.component';
import { rememberFocus } from './focus-return';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [ButtonComponent, CardComponent, LabelInputComponent],
  template: `
    <app-card>
      <form (submit)="presses.push('sent'); $event.preventDefault()">
        @if (isOffered()) {
          <app-button type="submit" [disabled]="isLocked()" (clicked)="presses.push('pressed')" />
        }
        <app-label-input />
      </form>
    </app-card>
  `,
})
class HostComponent {
  readonly isLocked = signal(false);
  readonly isOffered = signal(true);
  readonly presses: string[] = [];
}

async function show() {
  TestBed.configureTestingModule({ providers: [provideRouter([]), provideTranslateService()] });
  const fixture = TestBed.createComponent(HostComponent);
  document.body.append(fixture.nativeElement);
  await fixture.whenStable();
  const find = (selector: string) =>
    (fixture.nativeElement as HTMLElement).querySelector<HTMLElement>(selector)!;
  return { fixture, host: fixture.componentInstance, find };
}

it('leaves the focus on a button that its own press has locked, and hears no second press', async () => {
  const { fixture, host, find } = await show();
  const button = find('button') as HTMLButtonElement;
  button.focus();
  host.isLocked.set(true);
  await fixture.whenStable();
  button.click();
  expect(document.activeElement).toBe(button);
  expect(host.presses).toEqual([]);
  button.blur();
  await fixture.whenStable();
  expect(button.disabled).toBe(true);
});

it('takes the focus of a button that has gone, but not of one that the user has left', async () => {
  const { fixture, host, find } = await show();
  find('button').focus();
  find('button').blur();
  await new Promise((done) => setTimeout(done));
  expect(document.activeElement).toBe(document.body);
  find('button').focus();
  host.isOffered.set(false);
  await fixture.whenStable();
  await expect.poll(() => document.activeElement).toBe(find('section'));
});

it('offers to clear a field only where something is to be cleared', async () => {
  const { fixture, find } = await show();
  const field = find('input') as HTMLInputElement;
  field.focus();
  await fixture.whenStable();
  // The icon would vanish, and the focus with it, as soon as the Tab key leads there.
  expect(find('app-label-input app-icon').inert).toBe(true);
  field.value = 'text';
  field.dispatchEvent(new InputEvent('input'));
  await fixture.whenStable();
  expect(find('app-label-input app-icon').inert).toBe(false);
});

it('gives the focus to what is left around the control that opened an overlay', async () => {
  const area = document.createElement('main');
  area.innerHTML = '<div tabindex="-1"><button>Call</button></div><dialog open><button>End</button></dialog>';
  area.tabIndex = -1;
  document.body.append(area);
  const [trigger, end] = area.querySelectorAll('button');
  const overlay = area.querySelector('dialog')!;
  trigger.focus();
  const returnFocus = rememberFocus(document);
  end.focus();
  trigger.parentElement!.remove();
  returnFocus(overlay);
  overlay.remove();
  await expect.poll(() => document.activeElement).toBe(area);
  area.remove();
});
