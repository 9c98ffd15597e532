import { inject, Injectable } from '@angular/core';
import { CallsService } from '@api/calls/calls.service';
import { InternalCallState } from '@core/models/calls/call-state';
import { distinctUntilChanged, EMPTY, interval, mergeMap, switchMap } from 'rxjs';
import { ActiveCallService } from './active-call.service';
import type { Call } from './call';
import { CallReaction } from './call-enums';

const PING_MS = 20_000;

/** Servers expect these words: a busy callee is reported as "decline", a declined call as "hangup". */
function reactionTo(state: InternalCallState, call: Call): CallReaction | null {
  if (state === InternalCallState.Occupied) return CallReaction.Decline;
  if (state === InternalCallState.Quit) return CallReaction.Hangup;
  return state === InternalCallState.Connecting && !call.isOutgoing ? CallReaction.Accept : null;
}

/** Tells the server what becomes of the active call, and that it is still alive. Its answers do not matter. */
@Injectable({ providedIn: 'root' })
export class CallServerStatusService {
  constructor() {
    const api = inject(CallsService);
    const engine = inject(ActiveCallService);
    engine.$callState.subscribe((state) => {
      const call = engine.activeCall;
      const reaction = call && reactionTo(state, call);
      if (reaction) api.react(call.id, reaction).subscribe();
    });
    engine.$activeCall
      .pipe(
        distinctUntilChanged(),
        switchMap((call) => (call ? interval(PING_MS).pipe(mergeMap(() => api.ping(call.id))) : EMPTY)),
      )
      .subscribe();
  }
}
