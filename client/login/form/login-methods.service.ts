import { inject, Injectable } from '@angular/core';
import { AuthService } from '@api/auth/auth.service';
import type { LoginType } from '@core/models/server/server-config';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ConnectionService } from '@widgets/server-address/connection.service';
import { firstValueFrom } from 'rxjs';
import { oAuthErrorOf } from './login-errors';
import { newDeviceId } from './new-device-id';

/** The end of a text key, see `login-errors.ts`. */
interface Failure {
  error: string;
}

/** What the login form asks the server before a login, with every failure turned into something to show. */
@Injectable({ providedIn: 'root' })
export class LoginMethodsService {
  private readonly session = inject(TolvarinService);
  private readonly auth = inject(AuthService);
  private readonly connection = inject(ConnectionService);

  async methodsOf(email: string, domain: string | null): Promise<{ methods: LoginType[] } | Failure> {
    if (!isSecureContext) return { error: 'insecurePage' };
    let answer = await firstValueFrom(this.auth.method(email, domain));
    if (answer instanceof ApiError && !answer.status) {
      if (!(await firstValueFrom(this.connection.check(this.session.baseUrl))))
        return { error: 'noConnection' };
      // Somebody answers there. If the call fails once more, it is not a server that this client can trust.
      answer = await firstValueFrom(this.auth.method(email, domain));
    }
    if (!(answer instanceof ApiError)) return { methods: answer };
    console.error(
      '[ERROR] LoginFormComponent.checkAllowedLoginMethods request to /auth/method failed with ',
      answer,
    );
    const codes: string[] = [ServerErrorCode.MissingValues, ServerErrorCode.InvalidEmail];
    if (codes.includes(answer.shortMessage ?? '')) return { error: 'invalidEmail' };
    return { error: answer.status ? 'noConnection' : 'untrustedServer' };
  }

  /** Begins a single sign-on, and names the page of the identity provider. */
  async providerOf(email: string, domain: string | null): Promise<{ address: string } | Failure> {
    this.session.deviceId = newDeviceId();
    const address = await firstValueFrom(this.auth.getOAuthLogin(email, domain));
    if (address instanceof ApiError) return { error: oAuthErrorOf(address) };
    // Any other scheme could run a script in this page.
    return /^https?:\/\//i.test(address) ? { address } : { error: 'oAuthError' };
  }
}
