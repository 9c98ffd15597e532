import type { Observable } from 'rxjs';
import type { ApiError } from '../request/api-error';

/** Asks the server which of these users are online. Provided by the layer that knows the server's paths. */
export abstract class OnlineUsersSource {
  abstract listOnlineUsers(userIds: number[]): Observable<number[] | ApiError>;
}
