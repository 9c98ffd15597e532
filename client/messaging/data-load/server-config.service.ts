/*
 * Fetches the server's configuration and puts it into the session. An answer that is an ApiError
 * puts the session's own default configuration there instead, so either kind of answer assigns
 * serverConfig anew.
 */
import { Injectable, inject } from '@angular/core';
import { AuthService } from '@api/auth/auth.service';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';

/** Asks the chosen server how it wants to be used. */
@Injectable({ providedIn: 'root' })
export class ServerConfigService {
  private readonly session = inject(TolvarinService);
  private readonly auth = inject(AuthService);

  load(): void {
    this.auth.getServerConfig().subscribe((config) => {
      if (config instanceof ApiError) {
        console.log('Bad Response for Server Config. Use Default Config instead');
        this.session.serverConfig = this.session.defaultServerConfig;
      } else {
        this.session.serverConfig = config;
      }
    });
  }
}
