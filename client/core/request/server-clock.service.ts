import { Injectable } from '@angular/core';
import { firstValueFrom } from 'rxjs';
import { ApiError, required } from './api-error';
import { BaseApiService } from './base-api.service';

/** Tells this machine's time as the server's: a computer's clock may be hours off, and the server goes by its own. */
@Injectable({ providedIn: 'root' })
export class ServerClockService extends BaseApiService {
  /** Milliseconds by which this machine is ahead. */
  private ahead = 0;

  /** Asks for the server's time. Without an answer the difference found last holds. */
  async compare(): Promise<void> {
    const read = ({ time }: { time?: number }) => required(time);
    const time = await firstValueFrom(this.call('/auth/time', {}, read, { session: 'none' }));
    // The way back took a while and the answer has whole seconds: what comes out is rather too early than too late.
    if (!(time instanceof ApiError)) this.ahead = Date.now() - time * 1000;
  }

  toServerTime(date: Date): Date {
    return new Date(date.getTime() - this.ahead);
  }
}
