/*
 * Holds the state of the upload step and serves its two help downloads. The sample list and the
 * guide are picked by language, and both go through one private method that fetches the asset,
 * saves it under a readable name or shows an error toast. The chosen file itself belongs to the
 * parent and comes in as an input.
 */
import { ChangeDetectionStrategy, Component, inject, input, signal } from '@angular/core';
import { saveAsFile } from '@base/save-file';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { FileDropDirective } from '@kit/file-input/file-drop.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { errorTextOf } from './list/import-errors';
import { ENCODINGS, type ImportFile } from './list/import-file';

/** The wizard's first step: the list's file, its encoding, and help with making one. */
@Component({
  selector: 'app-upload-step',
  imports: [
    AlertComponent,
    FileDropDirective,
    IconComponent,
    SelectBoxComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './upload-step.component.html',
  styleUrl: './upload-step.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UploadStepComponent {
  readonly source = input.required<ImportFile>();
  readonly isMatching = input(false);
  private readonly translations = inject(TranslateService);
  private readonly messages = inject(GlobalDialogMessageService);

  /**
   * A template can reach only members of its class, so the imported function is exposed as a
   * field.
   */
  protected readonly errorTextOf = errorTextOf;
  protected readonly encodings = ENCODINGS.map((name) => ({ value: name, text: name }));
  protected readonly isDraggedOver = signal(false);

  /**
   * German gets its own sample; each other language falls back to the English one.
   */
  protected saveSampleList(): Promise<void> {
    return this.translations.getCurrentLang() === 'de'
      ? this.save('./assets/csv/Beispielliste.csv', 'Beispielliste.csv')
      : this.save('./assets/csv/Sample_list.csv', 'Sample list.csv');
  }

  /**
   * Both file names come from the translations: one locates the asset, the other is what the user
   * sees on disk. A language therefore needs both keys, as instant returns the key itself when a
   * text is missing.
   */
  protected saveGuide(): Promise<void> {
    const name = (use: 'source' | 'saveAs') =>
      this.translations.instant(
        `dashboard.companySettings.user.wizard.import.matchingHelp.fileName.${use}`,
      ) as string;
    return this.save(`./assets/pdf/${name('source')}.pdf`, `${name('saveAs')}.pdf`);
  }

  private async save(address: string, name: string): Promise<void> {
    // fetch rejects on a network failure but resolves on an HTTP error such as 404, hence the
    // check of ok. Both cases, and a body that breaks off, end as null.
    const data = await fetch(address)
      .then((response) => (response.ok ? response.blob() : null))
      .catch(() => null);
    if (data) saveAsFile(data, name);
    else this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
  }
}
