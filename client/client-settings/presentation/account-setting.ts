import { computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserSettings } from '@core/models/people/user-settings';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { firstValueFrom, type Observable } from 'rxjs';

/** A setting that the server keeps: shown at once, but part of the session only once the server has accepted it. */
export class AccountSetting<Name extends keyof UserSettings> {
  private readonly session = inject(TolvarinService);
  private readonly stored = toSignal(this.session.userSettings$, { requireSync: true });

  private readonly wanted = signal<{ value: UserSettings[Name] } | null>(null);
  readonly value = computed(() => this.wanted()?.value ?? this.stored()[this.name]);
  readonly isSaving = computed(() => !!this.wanted());
  /** Whether the last change was accepted. */
  readonly result = signal<boolean | null>(null);
  private lastRequest: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly name: Name,
    private readonly send: (value: UserSettings[Name]) => Observable<true | ApiError>,
  ) {}

  /** Runs on when the page is left. Quick changes are sent in turn, so that the server ends on the last one. */
  async change(value: UserSettings[Name]): Promise<void> {
    const wish = { value };
    this.wanted.set(wish);
    this.result.set(null);
    const request = this.lastRequest.then(() => firstValueFrom(this.send(value)));
    this.lastRequest = request;
    const isAccepted = (await request) === true;
    if (isAccepted)
      this.session.userSettings = Object.assign(this.session.userSettings, { [this.name]: value });
    if (this.wanted() !== wish) return;
    this.wanted.set(null);
    this.result.set(isAccepted);
  }
}
