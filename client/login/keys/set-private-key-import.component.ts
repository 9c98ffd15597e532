/*
 * Reads the chosen file as text and passes it to the stored keys service, whose outcome decides
 * what follows. On 'done' the chats open, on 'noKey' the parent is told through an output, and all
 * else becomes a translated error. The file waits in a signal between being chosen and being
 * imported.
 */
import { ChangeDetectionStrategy, Component, inject, output, signal } from '@angular/core';
import { Router } from '@angular/router';
import { StoredKeysService } from '@crypto/stored-keys.service';
import { ButtonComponent } from '@kit/button/button.component';
import { FileDropDirective } from '@kit/file-input/file-drop.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { StepComponent } from '../start/step.component';
import { KEY_ERRORS } from './key-errors';

const INVALID = 'login.setPrivateKey.import.invalidPrivateKeyError';

/** Takes the private key from a file that the user exported earlier. */
@Component({
  selector: 'app-set-private-key-import',
  imports: [
    ButtonComponent,
    FileDropDirective,
    IconComponent,
    InfoBannerComponent,
    TranslatePipe,
    StepComponent,
  ],
  templateUrl: './set-private-key-import.component.html',
  styleUrls: ['./key-step.css', './set-private-key-import.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SetPrivateKeyImportComponent {
  readonly onClose = output<void>();
  readonly keyGone = output<void>();
  private readonly storedKeys = inject(StoredKeysService);
  private readonly router = inject(Router);

  protected readonly file = signal<File | null>(null);
  protected readonly dragOver = signal(false);
  protected readonly isLoading = signal(false);
  /** Translation key. */
  protected readonly error = signal('');

  /**
   * Closing the chooser without a choice leaves its list empty, which sets the file to null.
   */
  protected fileChange(chooser: HTMLInputElement): void {
    this.file.set(chooser.files?.[0] ?? null);
    // The same file may be chosen again after it was removed.
    chooser.value = '';
  }

  protected async import(): Promise<void> {
    const file = this.file();
    if (this.isLoading()) return;
    this.error.set('');
    if (!file) return this.error.set(INVALID);
    this.isLoading.set(true);
    // A file that the browser cannot read, because it was moved after it was chosen for instance,
    // gives the same outcome as one with unusable content.
    const outcome = await file.text().then(
      (text) => this.storedKeys.importFile(text),
      () => 'invalidFile' as const,
    );
    // Awaiting the navigation keeps the loading state on until the router has finished, and
    // replaceUrl keeps this step out of the browser history.
    if (outcome === 'done') await this.router.navigateByUrl('/chats', { replaceUrl: true });
    else if (outcome === 'noKey') this.keyGone.emit();
    else this.error.set(KEY_ERRORS[outcome] ?? INVALID);
    this.isLoading.set(false);
  }
}
