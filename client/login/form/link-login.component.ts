/*
 * Takes the device id and client secret of a link, asks the server whose session they name, and
 * enters that session. The state signal drives the page: checking leads to the question, to a
 * refusal or to a missing answer, which can be retried. The question is skipped when this device
 * itself began the sign-in. If another session is signed in here, it is logged out before the new
 * one is entered, and the app is restarted afterwards.
 */
import { Location } from '@angular/common';
import { ChangeDetectionStrategy, Component, effect, inject, input, signal, untracked } from '@angular/core';
import { Router } from '@angular/router';
import { AccountService } from '@api/account/account.service';
import { AuthService } from '@api/auth/auth.service';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { StepComponent } from '../start/step.component';
import { SessionStartService } from './session-start.service';

/** Signs in with a session that a link names. Nothing changes before the server knows it and the user agrees. */
@Component({
  selector: 'app-link-login',
  imports: [ButtonComponent, SpinnerComponent, StepComponent, TranslatePipe],
  template: `
    @switch (state()) {
      @case ('checking') {
        <app-spinner />
      }
      @case ('question') {
        <app-start-step [heading]="isSignedIn ? 'login.link.question.title' : 'login.link.signedOut.title'">
          <p>
            {{
              (isSignedIn ? 'login.link.question.description' : 'login.link.signedOut.description')
                | translate: { current: currentName, next: owner()?.name }
            }}
          </p>
          <app-button
            type="button"
            text="globalError.action.Continue"
            buttonTypeNew="textButtonPrimary"
            buttonSize="large"
            (clicked)="signIn()"
          />
          <app-button
            type="button"
            text="globalError.action.Cancel"
            buttonTypeNew="textButtonTertiary"
            buttonSize="large"
            (clicked)="leave('/chats')"
          />
        </app-start-step>
      }
      @case ('refused') {
        <app-start-step heading="login.link.refused.title" text="login.link.refused.description">
          <app-button
            type="button"
            text="login.link.refused.login"
            buttonTypeNew="textButtonPrimary"
            buttonSize="large"
            (clicked)="leave('/start/login')"
          />
        </app-start-step>
      }
      @case ('noAnswer') {
        <app-start-step heading="login.link.noAnswer.title" text="encryptInit.noConnection">
          <app-button
            type="button"
            text="globalError.action.Retry"
            buttonTypeNew="textButtonPrimary"
            buttonSize="large"
            (clicked)="check()"
          />
        </app-start-step>
      }
    }
  `,
  styleUrl: '../keys/key-step.css',
  styles: 'app-spinner { margin: auto; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LinkLoginComponent {
  readonly deviceId = input.required<string>();
  readonly clientSecret = input.required<string>();
  private readonly session = inject(TolvarinService);
  private readonly account = inject(AccountService);
  private readonly auth = inject(AuthService);
  private readonly sessionStart = inject(SessionStartService);
  private readonly router = inject(Router);
  private readonly location = inject(Location);

  protected readonly state = signal<'checking' | 'question' | 'refused' | 'noAnswer'>('checking');
  protected readonly owner = signal<User | undefined>(undefined);
  /**
   * This and the next field are read once, when the page is created. The question thus keeps
   * naming the account that was signed in then, even after signIn has overwritten the session.
   */
  protected readonly currentName = this.session.userInfo?.name;
  protected readonly isSignedIn = !!this.session.clientSecret;

  constructor() {
    // A second link opened in the same window meets this page again.
    effect(() => {
      // Both inputs are read just to make the effect depend on them, so that it runs again if
      // either changes.
      this.deviceId();
      this.clientSecret();
      // The key must not stay in the address bar or the history.
      this.location.replaceState('/start/login');
      // check reads and writes signals before its first await. Untracked, those reads add no
      // dependencies to the effect.
      untracked(() => void this.check());
    });
  }

  protected async check(): Promise<void> {
    this.state.set('checking');
    const clientSecret = this.clientSecret();
    const owner = await firstValueFrom(this.account.ownerOf(this.deviceId(), clientSecret));
    // The inputs may have changed during the request. The newer link has started its own check,
    // which alone may set the state.
    if (clientSecret !== this.clientSecret()) return; // a second link was opened meanwhile
    // A status means that the server replied and refused the session. Without one there was no
    // reply, so the page offers a retry instead of declaring the link invalid.
    if (owner instanceof ApiError) return this.state.set(owner.status ? 'refused' : 'noAnswer');
    this.owner.set(owner);
    // Only a sign-in that began here comes back under this device's id. Any other link may lead into its sender's account.
    const isExpected = !this.session.clientSecret && this.session.deviceId === this.deviceId();
    if (isExpected) await this.signIn();
    else this.state.set('question');
  }

  /**
   * Needs the owner that check has stored. Both ways here, the expected sign-in and the button of
   * the question, come after that.
   */
  protected async signIn(): Promise<void> {
    this.state.set('checking');
    // The old id and secret are kept before the next two lines overwrite them, because the logout
    // must name the session that is being left. With nobody signed in, the secret is empty, and
    // both the logout and the restart are skipped.
    const { deviceId, clientSecret: replaced } = this.session;
    this.session.deviceId = this.deviceId();
    this.session.clientSecret = this.clientSecret();
    if (replaced) await firstValueFrom(this.auth.logout(deviceId, replaced));
    // Comes after the logout has been answered, with the new id and secret already in the session.
    // The result of the logout is not looked at, so a refusal does not stop the sign-in.
    await this.sessionStart.enter(this.owner()!, this.clientSecret());
    // The screens still hold what the other session had loaded.
    if (replaced) await this.sessionStart.restart();
  }

  protected leave(path: string): void {
    void this.router.navigateByUrl(path);
  }
}
