/*
 * Sends the requests for one-to-one calls and picks out of each response the part the caller
 * needs. Each method hands a path, the form fields and a reader to the inherited `call`. Only the
 * list of callable users becomes models; `react` and `ping` just report success. An `ApiError` is
 * part of what the observables may yield, so callers have to tell it from a result first.
 */
import { Injectable } from '@angular/core';
import { User } from '@core/models/people/user';
import { type Json, listOf } from '@core/models/reading';
import { type ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';
import { done } from '../success';

export interface NewCall {
  type: string;
  targetType: string;
  targetId: number;
  callee: User;
  verification: string;
}

/** One-to-one calls. Their records are passed on as they came: a running call reads them into itself. */
@Injectable({ providedIn: 'root' })
export class CallsService extends BaseApiService {
  create({ type, targetType, targetId, callee, verification }: NewCall): Observable<Json | ApiError> {
    // Only the callee's id goes out, not the whole `User`, and `targetType` travels under the name
    // `target`.
    const fields = { type, target: targetType, target_id: targetId, callee_id: callee.id, verification };
    return this.call('/call/create', fields, (p) => required(p.call));
  }

  get(callId: number): Observable<Json | ApiError> {
    return this.call('/call/get', { call_id: callId }, (p) => required(p.call));
  }

  getTurnServer(): Observable<Json | ApiError> {
    return this.call('/call/get_turn_server', {}, (p) => required(p.turn_server));
  }

  listCallableUsers(target: string, targetId: number): Observable<User[] | ApiError> {
    const fields = { target, target_id: targetId };
    // `required` sees `users` before `listOf` does, so a missing list is dealt with there and not
    // while the models are read.
    return this.call('/call/list_callable_users', fields, (p) => listOf(User, required(p.users)));
  }

  react(callId: number | undefined, reaction: string): Observable<true | ApiError> {
    return this.call('/call/react', { call_id: callId, reaction }, done);
  }

  ping(callId: number | undefined): Observable<true | ApiError> {
    return this.call('/call/ping', { call_id: callId }, done);
  }
}
