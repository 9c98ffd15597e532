/*
 * Drives CallSoundsService through sequences of call states and compares the starts (+) and stops
 * (-) of its players with an expected text. The media methods are mocked, so nothing sounds, and a
 * player refuses unless it was loaded in a click. A separate test covers the format of elapsed
 * times.
 */
import { TestBed } from '@angular/core/testing';
import { SpeakerService } from '@widgets/media/speaker';
import { BehaviorSubject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { elapsedTime } from '../elapsed-time';
import { ActiveCallService } from '../engine/active-call.service';
import { CallSoundsService } from './call-sounds.service';

// The busy tone outlasts a call that goes idle, but the sixth row ends in connecting, which cuts
// it off. A call that quits while being created stays silent.
it.each([
  [false, 'initialising ringing quit idle', '+ringing -ringing'],
  [false, 'ringing connecting connected disconnected', '+ringing -ringing +end'],
  [true, 'creating initialising ringing declined idle', '+dial -dial'],
  [true, 'creating initialising ringing connected quit idle', '+dial -dial +end'],
  [true, 'creating initialising ringing occupied quit idle', '+dial -dial +busy'],
  [true, 'ringing occupied quit idle connecting', '+dial -dial +busy -busy'],
  [true, 'creating quit idle', ''],
])('outgoing %s: the states %s start and stop "%s"', async (isOutgoing, states, expected) => {
  const heard: string[] = [];
  const allowed = new Set<HTMLMediaElement>();
  // Some browsers play only what was begun in a press.
  vi.spyOn(HTMLMediaElement.prototype, 'load').mockImplementation(function (this: HTMLMediaElement) {
    // The event is set only while a listener runs, so loading at other times unlocks nothing.
    if (window.event?.type === 'click') allowed.add(this);
  });
  for (const [method, sign] of [
    ['play', '+'],
    ['pause', '-'],
  ] as const)
    vi.spyOn(HTMLMediaElement.prototype, method).mockImplementation(async function (this: HTMLMediaElement) {
      if (!allowed.has(this)) throw new DOMException('', 'NotAllowedError');
      heard.push(sign + /call_(\w+)\.wav/.exec(this.src)![1]);
    });
  // Begins with idle, so that pairwise has a predecessor for the first listed state.
  const $callState = new BehaviorSubject('idle');
  TestBed.overrideProvider(ActiveCallService, { useValue: { $callState, activeCall: { isOutgoing } } });
  TestBed.overrideProvider(SpeakerService, { useValue: { route: vi.fn() } });
  TestBed.inject(CallSoundsService);
  // Must precede the states: the service loads its players on the first press.
  document.body.click();
  // The pause lets the service get past its wait for the speaker and call play before the next
  // state comes.
  for (const state of states.split(' ')) await Promise.resolve($callState.next(state));
  expect(heard.join(' ')).toBe(expected);
});

it('never starts the time of a call again', () => {
  // 90,061 seconds are 25 hours, 1 minute and 1 second: the hours run on past 24.
  expect([7, 3599, 3600, 90_061].map(elapsedTime)).toEqual(['00:07', '59:59', '1:00:00', '25:01:01']);
});
