/*
 * Follows one conversation through three occasions to ask for callable users: the first display, a
 * changed chat and a reconnection. The stubbed list is empty at first, so no buttons show, and
 * holds the partner before the last occasion, which has to bring them up.
 */
import { TestBed } from '@angular/core/testing';
import { InternalCallState } from '@core/models/calls/call-state';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { Permissions } from '@core/models/company/permissions';
import { User } from '@core/models/people/user';
import { SetActiveCompanyAction } from '@core/store/companies';
import { SetPermissionsAction } from '@core/store/permissions';
import { MessagingHarness, company, conversation } from '@messaging/testing/messaging-harness';
import { Store } from '@ngrx/store';
import { provideTranslateService } from '@ngx-translate/core';
import { BehaviorSubject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { CallButtonsComponent } from './call-buttons.component';
import { ActiveCallService } from './engine/active-call.service';
import { CallHandlingService } from './engine/call-handling.service';

it('asks again whom the user can call after a failure, with the next change of the chat and after a disconnect', async () => {
  const partner = Object.assign(new User(), { id: 2 });
  const listCallableUsers = vi.fn(() => Promise.resolve<User[]>([]));
  // The call state has to be a BehaviorSubject, as the component demands a value at once and
  // throws without one.
  const harness = new MessagingHarness([
    { provide: CallHandlingService, useValue: { listCallableUsers } },
    provideTranslateService(),
    { provide: ActiveCallService, useValue: { $callState: new BehaviorSubject(InternalCallState.Quit) } },
  ]);
  const store = harness.inject(Store);
  const active = Object.assign(company(3), { marketplaceTools: [MarketplaceToolsEnum.Voip] });
  // While the user may not call, the conversation id is null and nothing is asked.
  store.dispatch(new SetActiveCompanyAction(active));
  store.dispatch(new SetPermissionsAction(Object.assign(new Permissions(), { createVoipCalls: true })));
  const screen = TestBed.createComponent(CallButtonsComponent);
  const show = (name: string) => {
    // A new chat object with the same id, so the effect runs again although the conversation stays
    // the same.
    screen.componentRef.setInput('chat', conversation(5, { members: [partner], name }));
    screen.detectChanges();
  };
  const buttons = () => screen.nativeElement.querySelectorAll('app-icon-button').length;

  show('before');
  await screen.whenStable();
  expect(buttons()).toBe(0);
  show('after a message');
  // No wait is needed, as the request goes out before the first await of the check.
  expect(listCallableUsers).toHaveBeenCalledTimes(2);
  listCallableUsers.mockResolvedValue([partner]);
  harness.reconnect$.next(new Date());
  // The answer comes in a promise, so each try renders again before it counts the buttons.
  await vi.waitFor(() => {
    screen.detectChanges();
    expect(buttons()).toBe(2);
  });
});
