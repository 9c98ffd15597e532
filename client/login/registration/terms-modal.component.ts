/*
 * Shows the terms of use as a PDF in a dialog and saves the same file on request. The file's path
 * is put together once from the user's language, and both the viewer and the download read it, so
 * what is kept is what was shown.
 */
import { ChangeDetectionStrategy, Component, inject, output } from '@angular/core';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { DownloadService } from '@files/entries/downloads';
import { PdfViewerComponent } from '@files/entries/pdf-viewer';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';

/** The terms of use, to read and to keep. */
@Component({
  selector: 'app-terms-modal',
  imports: [DIALOG_PARTS, IconButtonComponent, PdfViewerComponent],
  template: `
    <app-modal overlayConfigHeight="100%" [width]="840" (close)="close.emit()">
      <app-modal-head>
        {{ 'login.register.selfRegistration.terms2' | translate }}
        <app-icon-button
          hoverText="shared.components.fileView.download"
          icon="download"
          (clicked)="download()"
        />
      </app-modal-head>
      <app-modal-content><app-pdf-viewer [localPdfPath]="path" /></app-modal-content>
    </app-modal>
  `,
  styles: `
    app-modal-head {
      display: flex;
      align-items: center;
      justify-content: space-between;
    }

    app-icon-button {
      margin-block: calc(-1 * var(--space-2));
    }

    app-modal-content {
      height: 100vh;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TermsModalComponent {
  readonly close = output<void>();
  private readonly downloads = inject(DownloadService);
  private readonly messages = inject(GlobalDialogMessageService);

  /**
   * Read once when the dialog is created. The three fields build on one another, so their order
   * matters: `name` needs `language`, and `path` needs `name`. A language of 'de' gives
   * ./assets/pdf/terms_of_use_de.pdf.
   */
  private readonly language = inject(TolvarinService).userLanguage;
  private readonly name = `terms_of_use_${this.language}.pdf`;
  protected readonly path = `./assets/pdf/${this.name}`;

  protected async download(): Promise<void> {
    // A missing file does not reject `fetch`, it merely yields a response whose `ok` is false.
    // That case and a failed connection both end as null and so share the one error toast below.
    const bytes = await fetch(this.path)
      .then((response) => (response.ok ? response.arrayBuffer() : null))
      .catch(() => null);
    if (bytes) this.downloads.saveBlobDataAsFile(this.name, new Blob([bytes], { type: 'application/pdf' }));
    else this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
  }
}
