import { ChangeDetectionStrategy, Component, inject, output, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { FormControl, ReactiveFormsModule } from '@angular/forms';
import { AuthService } from '@api/auth/auth.service';
import { defaultServerAddress } from '@core/environment/settings';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { TranslatePipe } from '@ngx-translate/core';
import { map, type Observable, of, Subject, switchMap } from 'rxjs';
import { ConnectionService } from './connection.service';
import { serverAddressOf } from './server-address';

/** Takes over another messaging server once it has answered. */
@Component({
  selector: 'app-server-address-form',
  imports: [ButtonComponent, LabelInputComponent, ReactiveFormsModule, TranslatePipe],
  templateUrl: './server-address-form.component.html',
  styleUrl: './server-address-form.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ServerAddressFormComponent {
  /** The session now has the address that was checked. */
  readonly changed = output<void>();
  private readonly session = inject(TolvarinService);
  private readonly connection = inject(ConnectionService);
  private readonly auth = inject(AuthService);

  protected readonly serverUrl = new FormControl(this.session.baseUrl, { nonNullable: true });
  protected readonly isChecking = signal(false);
  protected readonly outcome = signal<'success' | 'error' | undefined>(undefined);
  private readonly submissions$ = new Subject<string>();

  constructor() {
    // Another address may be sent while the first one still waits for an answer.
    this.serverUrl.valueChanges.pipe(takeUntilDestroyed()).subscribe(() => this.isChecking.set(false));
    this.submissions$
      .pipe(
        // A late answer about an earlier address must not bring back that server.
        switchMap((address) => this.check(address).pipe(map((answers) => ({ address, answers })))),
        takeUntilDestroyed(),
      )
      .subscribe(({ address, answers }) => {
        this.isChecking.set(false);
        this.outcome.set(answers ? 'success' : 'error');
        if (!answers) return;
        this.session.baseUrl = address;
        this.changed.emit();
      });
  }

  protected onSubmitServerUrlForm(event?: Event): void {
    event?.preventDefault();
    const address = serverAddressOf(this.serverUrl.value);
    this.serverUrl.setValue(address);
    this.outcome.set(undefined);
    this.isChecking.set(true);
    this.submissions$.next(address);
  }

  protected resetUrl(): void {
    this.serverUrl.setValue(defaultServerAddress());
    this.onSubmitServerUrlForm();
  }

  /** A signed-in user sends the session's secret with the next call: only a server that proves to be theirs may get it. */
  private check(address: string): Observable<boolean> {
    return this.connection.check(address).pipe(
      switchMap((answers) => {
        if (!answers || !this.session.clientSecret) return of(answers);
        return this.auth.getTime(address).pipe(map((time) => !(time instanceof ApiError)));
      }),
    );
  }
}
