/*
 * Checks with a faked clock that an incoming call ignores presses on its answer and decline
 * buttons for the first 500 milliseconds and passes them on after that. Plain subjects take the
 * place of the call engine, and the spy `reactToCall` collects what the component hands over.
 */
import { TestBed } from '@angular/core/testing';
import { InternalCallState } from '@core/models/calls/call-state';
import { SpeakerService } from '@widgets/media/speaker';
import { provideRouter } from '@angular/router';
import { provideTranslateService } from '@ngx-translate/core';
import { BehaviorSubject, NEVER } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';
import { ActiveCallService } from '../engine/active-call.service';
import { CallReaction } from '../engine/call-enums';
import { CallComponent } from './call.component';

// Runs after a failed expectation too, so the faked clock cannot leak into another test.
afterEach(() => vi.useRealTimers());

it('takes no press that was meant for the page before the call came', () => {
  vi.useFakeTimers();
  const reactToCall = vi.fn();
  const engine = {
    $callState: new BehaviorSubject(InternalCallState.Ringing),
    $callDuration: new BehaviorSubject(0),
    $audioIsMuted: new BehaviorSubject(false),
    $videoIsStopped: new BehaviorSubject(false),
    $minimized: new BehaviorSubject(false),
    $localMediaStream: new BehaviorSubject(null),
    $remoteMediaStreamReceived: NEVER,
    reactToCall,
  };
  TestBed.configureTestingModule({
    providers: [
      provideRouter([]),
      provideTranslateService(),
      { provide: ActiveCallService, useValue: engine },
      { provide: SpeakerService, useValue: { attach: () => () => undefined } },
    ],
  });
  const screen = TestBed.createComponent(CallComponent);
  screen.componentRef.setInput('call', { isOutgoing: false, callingPartner: { name: 'Ada' } });
  // The waits add up: the presses fall at 0, 499 and 500 milliseconds. The spy is not reset in
  // between, so the last expectation also shows that the earlier presses left nothing behind.
  const pressAfter = (milliseconds: number) => {
    vi.advanceTimersByTime(milliseconds);
    screen.detectChanges();
    for (const label of ['answer', 'decline'])
      document.querySelector<HTMLElement>(`[aria-label="shared.components.call.${label}"]`)!.click();
    return reactToCall.mock.calls.flat();
  };
  expect(pressAfter(0)).toEqual([]);
  expect(pressAfter(499)).toEqual([]);
  expect(pressAfter(1)).toEqual([CallReaction.Accept, CallReaction.Decline]);
});
