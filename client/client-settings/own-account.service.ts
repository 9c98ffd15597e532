import { computed, inject, Injectable } from '@angular/core';
import { RegisterService } from '@api/auth/register.service';
import { defaultPasswordRestrictions } from '@core/models/company/company';
import { User } from '@core/models/people/user';
import { selectUserInfo, UserInfoAction, UserInfoActionType } from '@core/store/user-info';
import { Store } from '@ngrx/store';
import { firstValueFrom } from 'rxjs';

export const NO_CONNECTION = 'globalError.noConnection';

/** What several pages need of the signed-in user. */
@Injectable({ providedIn: 'root' })
export class OwnAccountService {
  private readonly store = inject(Store);
  private readonly register = inject(RegisterService);

  readonly user = this.store.selectSignal(selectUserInfo);
  readonly passwordRestrictions = computed(
    () => this.user().settings?.password_restrictions ?? defaultPasswordRestrictions,
  );

  /** Records what the server has accepted, on top of the newest record. */
  change(fields: Partial<User>): void {
    const user = Object.assign(new User(), this.user(), fields);
    this.store.dispatch(new UserInfoAction(UserInfoActionType.SET_USERINFO, user));
  }

  /** Null for this very user's account password; otherwise the key of the text that says what went wrong. */
  async checkPassword(password: string, wrongText: string): Promise<string | null> {
    const { id, email } = this.user();
    const answer = await firstValueFrom(this.register.auth(email, password));
    if (answer instanceof User) return answer.id === id ? null : wrongText;
    if (answer.isUnanswered) return NO_CONNECTION;
    return answer.shortMessage === 'account_locked' ? 'dashboard.settings.tooManyAttempts' : wrongText;
  }
}
