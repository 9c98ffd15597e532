/*
 * Exports the user's chat keys to a text file under a passphrase and imports them from such a
 * file. The encryption service does the work on the keys, while this component collects the input,
 * saves or reads the file and turns the outcome into a message. Export and import have separate
 * signals for passphrase, progress and result, so neither disturbs the other. Each run first
 * clears its own earlier outcome, then sets its progress flag until the service has answered.
 */
import { MegolmEncryptionService } from '@e2ee/megolm-encryption.service';
import { ChangeDetectionStrategy, Component, inject, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { saveAsFile } from '@base/save-file';
import { KeyImportError } from '@core/models/keys/room-keys';
import { ButtonComponent } from '@kit/button/button.component';
import { EnterNewPasswordComponent } from '@kit/controls/enter-new-password.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { PasswordFormComponent } from '@kit/controls/password-form.component';
import { FileDropDirective } from '@kit/file-input/file-drop.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { CardComponent } from '@kit/panels/card.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { TranslatePipe } from '@ngx-translate/core';
import { OwnAccountService } from '../own-account.service';

const EXPORT = 'dashboard.settings.encryption.exportChatKeys.';
const IMPORT = 'dashboard.settings.encryption.importChatKeys.';

/** Carries the keys of encrypted channels to another device, in a file under a passphrase. */
@Component({
  selector: 'app-chat-key-file',
  imports: [
    ButtonComponent,
    CardComponent,
    EnterNewPasswordComponent,
    FileDropDirective,
    FormsModule,
    IconComponent,
    LabelInputComponent,
    PasswordFormComponent,
    SettingNoticeComponent,
    TranslatePipe,
  ],
  template: `
    <app-card
      title="dashboard.settings.encryption.exportChatKeys.title"
      description="dashboard.settings.encryption.exportChatKeys.explanation"
    >
      <div class="stack">
        <app-password-form [purpose]="'dashboard.settings.encryption.exportChatKeys.label' | translate">
          <app-enter-new-password
            [label]="'dashboard.settings.encryption.exportChatKeys.label' | translate"
            [repeatLabel]="'dashboard.settings.encryption.exportChatKeys.label2' | translate"
            [placeholder]="'dashboard.settings.encryption.exportChatKeys.placeholder' | translate"
            [repeatPlaceholder]="'dashboard.settings.encryption.exportChatKeys.placeholder2' | translate"
            [passwordRestrictions]="own.passwordRestrictions()"
            [errorText]="exportChatKeysError()"
            [(password)]="exportPassphrase"
            (passwordValidated)="exportChatSecretsPassValid.set($event); exportChatKeysError.set(null)"
            (submit)="exportChatSecrets()"
          />
        </app-password-form>
        <app-button
          text="dashboard.settings.encryption.exportChatKeys.btn"
          buttonType="containedButton"
          [disabled]="!exportChatSecretsPassValid()"
          [loading]="exportingChatKeys()"
          (clicked)="exportChatSecrets()"
        />
        <app-setting-notice
          [successText]="
            'dashboard.settings.encryption.exportChatKeys.success' | translate: { count: exportedCount() }
          "
          [success]="exportedCount() ? true : null"
        />
      </div>
    </app-card>
    <app-card
      title="dashboard.settings.encryption.importChatKeys.title"
      description="dashboard.settings.encryption.importChatKeys.explanation"
    >
      <div class="stack">
        <div
          appFileDrop
          (enterDropZone)="dropzoneVisible.set(true)"
          (leaveDropZone)="dropzoneVisible.set(false)"
          (dropFiles)="file.set($event.at(0))"
        >
          <input id="input-field" type="file" hidden />
          <button type="button" class="zone" [class.filled]="dropzoneVisible() || file()">
            @if (dropzoneVisible()) {
              {{ 'dashboard.settings.encryption.importChatKeys.dropFile' | translate }}
            } @else if (file(); as chosen) {
              <bdi>{{ chosen.name }}</bdi>
            } @else {
              <app-icon icon="keyUpload" />
              {{ 'dashboard.chats.chat.chatUpload.dropZonePlaceholder' | translate }}
            }
          </button>
        </div>
        <app-password-form [purpose]="'dashboard.settings.encryption.exportChatKeys.label' | translate">
          <app-label-input
            type="password"
            autocomplete="off"
            [label]="'dashboard.settings.encryption.importChatKeys.input' | translate"
            [(ngModel)]="importChatKeysPass"
            (enter)="importChatKeys()"
          />
        </app-password-form>
        <app-button
          text="dashboard.settings.encryption.importChatKeys.btn"
          buttonType="containedButton"
          [disabled]="!file() || !importChatKeysPass()"
          [loading]="importingChatKeys()"
          (clicked)="importChatKeys()"
        />
        @let result = importResult();
        @let text = result?.text | translate: { numSessions: result?.count };
        <app-setting-notice
          [successText]="text"
          [errorText]="text"
          [success]="result && result.count !== undefined"
        />
      </div>
    </app-card>
  `,
  styleUrl: '../controls.css',
  styles: `
    :host {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
    }

    .zone {
      display: grid;
      place-content: center;
      justify-items: center;
      gap: var(--space-2);
      width: 100%;
      min-height: 96px;
      padding: var(--space-3);
      border: 1px dashed var(--line-control);
      border-radius: var(--radius-l);
      overflow-wrap: anywhere;
    }

    .filled {
      border-style: solid;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatKeyFileComponent {
  protected readonly own = inject(OwnAccountService);
  private readonly megolm = inject(MegolmEncryptionService);

  /**
   * The type allows null because the password control is bound to it in both directions.
   * exportChatSecrets turns null into an empty text.
   */
  protected readonly exportPassphrase = signal<string | null>('');
  /**
   * Set by the password control's passwordValidated event. The same event clears the export error,
   * so an old message goes once the input is checked again.
   */
  protected readonly exportChatSecretsPassValid = signal(false);
  protected readonly exportingChatKeys = signal(false);
  protected readonly exportChatKeysError = signal<string | null>(null);
  /**
   * 0 means that there is nothing to report, and the template then passes null to the notice in
   * place of a success.
   */
  protected readonly exportedCount = signal(0);
  /**
   * Holds the first of the dropped files. An empty drop sets undefined, which disables the import
   * button.
   */
  protected readonly file = signal<File | undefined>(undefined);
  protected readonly dropzoneVisible = signal(false);
  protected readonly importChatKeysPass = signal('');
  protected readonly importingChatKeys = signal(false);
  /**
   * A count is present only after a successful import, and the template tells success from failure
   * by it. The test there is for undefined, because a count of 0 is a success too.
   */
  protected readonly importResult = signal<{ text: string; count?: number } | null>(null);

  protected async exportChatSecrets(): Promise<void> {
    // The form's submit event calls this as well as the button, so the button's disabled state is
    // not enough. The second condition keeps two exports from running at once.
    if (!this.exportChatSecretsPassValid() || this.exportingChatKeys()) return;
    this.exportChatKeysError.set(null);
    // Without this, the success notice of an earlier export would stay beside the outcome of the
    // new one.
    this.exportedCount.set(0);
    this.exportingChatKeys.set(true);
    const exported = await this.megolm.megolmExportEncryptedSessionKeys(this.exportPassphrase() ?? '');
    this.exportingChatKeys.set(false);
    // Missing content is checked first, since exported itself may be absent. A result with content
    // but a count of 0 gets its own message. In both cases no file is saved.
    if (!exported?.content) return this.exportChatKeysError.set(`${EXPORT}error.unknown`);
    if (!exported.count) return this.exportChatKeysError.set(`${EXPORT}error.noKeys`);
    // The name carries the local time in German notation, whatever language the interface uses, so
    // that files from different moments can be told apart.
    saveAsFile(
      new Blob([exported.content], { type: 'text/plain' }),
      `Tolvarin-Keys-${new Date().toLocaleString('de')}.txt`,
    );
    this.exportedCount.set(exported.count);
    // An incomplete export is still saved and counted. The user then sees both the number of
    // exported keys and the warning that some are left out.
    if (!exported.allKeysIncluded) this.exportChatKeysError.set(`${EXPORT}error.notAllKeys`);
  }

  protected async importChatKeys(): Promise<void> {
    // Both are read once, before any waiting. If the user picks another file or edits the
    // passphrase during the import, this run still uses the pair it began with.
    const [file, passphrase] = [this.file(), this.importChatKeysPass()];
    // The enter key in the passphrase input comes here without passing the button, so the
    // conditions of the button are repeated.
    if (!file || !passphrase || this.importingChatKeys()) return;
    this.importResult.set(null);
    this.importingChatKeys.set(true);
    // A file that cannot be read is logged and leaves content undefined, so the method goes on and
    // importingChatKeys is reset below.
    const content = await file.text().catch((error: unknown) => {
      console.error('[ERROR] EncryptionSettingsComponent.importChatKeys the file could not be read', error);
    });
    // An unreadable file and an empty one both end as an invalid format, without a call to the
    // encryption service.
    const result = content
      ? await this.megolm.megolmImportEncryptedSessionKeys(content, passphrase)
      : KeyImportError.InvalidFileFormat;
    this.importingChatKeys.set(false);
    // A number is the count of imported sessions. Anything else is a KeyImportError, whose value
    // completes the translation key. No count is set, so the notice shows it as an error.
    if (typeof result !== 'number') return this.importResult.set({ text: `${IMPORT}error.${result}` });
    // The count picks the text by its place in the list: 0 gives 'none' and 1 gives 'one'. A count
    // of 5 finds no entry and falls back to 'multiple', with the number filled in by the template.
    this.importResult.set({
      text: `${IMPORT}success.${['none', 'one'][result] ?? 'multiple'}`,
      count: result,
    });
  }
}
