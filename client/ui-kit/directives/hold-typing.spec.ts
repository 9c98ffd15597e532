import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { FormsModule } from '@angular/forms';
import { provideTranslateService } from '@ngx-translate/core';
import { userEvent } from 'vitest/browser';

import { LabelInputComponent } from '../controls/label-input.component';
import { HoldTypingDirective } from './hold-typing.directive';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [FormsModule, HoldTypingDirective, LabelInputComponent],
  template: `<form [appHoldTyping]="isSending"><app-label-input name="text" [(ngModel)]="text" /></form>`,
})
class HostComponent {
  readonly isSending = signal(false);
  readonly text = signal('');
}

it('keeps a field as it was sent, against typing and its own button, and leaves it the focus', async () => {
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  const fixture = TestBed.createComponent(HostComponent);
  const host = fixture.componentInstance;
  const element = fixture.nativeElement as HTMLElement;
  document.body.append(element);
  await fixture.whenStable();
  const field = element.querySelector('input')!;
  field.focus();
  await userEvent.keyboard('sent');
  host.isSending.set(true);
  await userEvent.keyboard(' and more');
  element.querySelector<HTMLElement>('app-icon')!.click();
  expect([host.text(), field.value, document.activeElement]).toEqual(['sent', 'sent', field]);
  host.isSending.set(false);
  element.querySelector<HTMLElement>('app-icon')!.click();
  expect(host.text()).toBe('');
});
