/*
 * Ties one named user setting to the session: the value is read from the session's settings, and a
 * change is sent to the server first. It must be created in an injection context, because the
 * constructor calls inject and toSignal.
 */
import { computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserSettings } from '@core/models/people/user-settings';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { firstValueFrom, type Observable } from 'rxjs';
import { ServerSetting } from './server-setting';

/** One of the user's settings: part of the session only once the server has accepted it. */
export class AccountSetting<Name extends keyof UserSettings> extends ServerSetting<UserSettings[Name]> {
  constructor(name: Name, send: (value: UserSettings[Name]) => Observable<true | ApiError>) {
    const session = inject(TolvarinService);
    // With requireSync, creation throws unless the settings have a value at once.
    const stored = toSignal(session.userSettings$, { requireSync: true });
    super(
      computed(() => stored()[name]),
      async (value) => {
        // An ApiError arrives as a value, not as an exception, so only a strict true counts as
        // accepted.
        const isAccepted = (await firstValueFrom(send(value))) === true;
        if (isAccepted) session.userSettings = Object.assign(session.userSettings, { [name]: value });
        return isAccepted;
      },
    );
  }
}
