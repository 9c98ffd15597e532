/*
 * Copies the session's proxy settings into a reactive form and writes them back on submit. The
 * type decides whether the four connection fields can be edited. Submitting puts the raw form
 * value into the session, waits for the encrypted storage and then tells the parent.
 */
import { ChangeDetectionStrategy, Component, inject, output, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { NonNullableFormBuilder, ReactiveFormsModule } from '@angular/forms';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptedLocalStorage } from '@core/storage/encrypted-local-storage';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { TranslatePipe } from '@ngx-translate/core';

const TYPES = ['auto', 'without', 'http', 'socks4', 'socks5'] as const;

/** Chooses the proxy through which the desktop shell reaches the network. Nothing changes until it is saved. */
@Component({
  selector: 'app-proxy-settings-form',
  imports: [ButtonComponent, LabelInputComponent, ReactiveFormsModule, SelectBoxComponent, TranslatePipe],
  templateUrl: './proxy-settings-form.component.html',
  styleUrl: './proxy-settings-form.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ProxySettingsFormComponent {
  /** The choice is stored: the page may be reloaded. */
  readonly afterSave = output<void>();
  private readonly session = inject(TolvarinService);

  protected readonly types = TYPES.map((value) => ({
    value,
    text: `login.settingsModal.proxyTypeSelect.${value}`,
  }));
  protected readonly autoProxyFromRegistry = this.session.autoProxyFromRegistry;
  protected readonly form = inject(NonNullableFormBuilder).group({ ...this.session.proxy });
  protected readonly proxySuccess = signal(false);
  readonly isEdited = signal(false);

  constructor() {
    // Runs before the subscription below, so that enabling or disabling the fields at the start
    // does not count as an edit.
    this.typeChanged(this.session.proxy.type);
    this.form.valueChanges.pipe(takeUntilDestroyed()).subscribe(() => {
      this.proxySuccess.set(false);
      this.isEdited.set(this.form.dirty);
    });
  }

  protected typeChanged(type: string): void {
    const disableSettings = type === 'auto' || type === 'without';
    const { host, port, user, pass } = this.form.controls;
    // A disabled field keeps its text, so switching to "auto" and back to "http" loses nothing.
    for (const field of [host, port, user, pass]) field[disableSettings ? 'disable' : 'enable']();
  }

  protected async onSubmitProxyForm(): Promise<void> {
    // Saving "without" discards host and login. setValue demands a value for exactly the controls
    // of the group, so the defaults need the same keys as the stored proxy.
    if (this.form.controls.type.value === 'without') this.form.setValue(this.session.defaultProxy);
    // The raw value includes disabled fields, which the form's plain value would leave out.
    this.session.proxy = this.form.getRawValue();
    this.form.markAsPristine();
    // Set by hand, because markAsPristine does not emit valueChanges.
    this.isEdited.set(false);
    // The parent may reload the page on the event, so the writing has to finish first.
    await EncryptedLocalStorage.allStored();
    this.proxySuccess.set(true);
    this.afterSave.emit();
  }
}
