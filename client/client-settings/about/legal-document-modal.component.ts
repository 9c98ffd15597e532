/*
 * Picks the way to show a legal document by its key: a PDF in the viewer, an HTML page in a frame,
 * or the licence notices as plain text. The paths are built from the key, the edition, the
 * language and the theme. Only the notices are fetched by the component itself, with a spinner, a
 * retry on failure and the text as the three states of one signal. A PDF can also be downloaded
 * from the head.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  type OnInit,
  output,
  signal,
} from '@angular/core';
import { Brands } from '@base/brands';
import { saveAsFile } from '@base/save-file';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { Language } from '@core/session/language';
import { TolvarinService } from '@core/session/tolvarin.service';
import { PdfViewerComponent } from '@files/entries/pdf-viewer';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { ElementInitDirective } from '@kit/directives/element-init.directive';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';

/**
 * The keys are also parts of file names and translation keys, so renaming one means renaming
 * those, too. Note that privacy is an HTML page, while privacy_policy is a PDF.
 */
export type LegalDocument = 'imprint' | 'privacy' | 'privacy_policy' | 'terms_of_use' | 'licenses';

/** Written by the build. */
const ossFile = './assets/3rdparty.txt';

/**
 * Turns both kinds of failure into null: fetch rejects if the network fails, but resolves for a
 * status such as 404, which only answer.ok reveals. Callers need no catch of their own for the
 * request.
 */
const fetchFile = (path: string): Promise<Blob | null> =>
  fetch(path)
    .then((answer) => (answer.ok ? answer.blob() : null))
    .catch(() => null);

/** Shows one of the documents that come with the client: a PDF, a page or the licence notices. */
@Component({
  selector: 'app-legal-document-modal',
  imports: [
    DIALOG_PARTS,
    ElementInitDirective,
    IconButtonComponent,
    LoadFailedComponent,
    PdfViewerComponent,
    SpinnerComponent,
  ],
  template: `
    <app-modal [width]="pdf() ? 850 : 750" (close)="closed.emit()">
      <app-modal-head>
        <span class="head">
          {{ title() | translate }}
          @if (pdf(); as path) {
            <app-icon-button
              hoverText="shared.components.fileView.download"
              icon="download"
              (clicked)="downloadDocument(path)"
            />
          }
        </span>
      </app-modal-head>
      <app-modal-content>
        @if (pdf(); as path) {
          <div class="pdf"><app-pdf-viewer [localPdfPath]="path" /></div>
        } @else if (document() !== 'licenses') {
          <iframe #frame [title]="title() | translate" (appElementInit)="frame.src = pageFile()"></iframe>
        } @else if (notices() === null) {
          <app-load-failed (retry)="loadNotices()" />
        } @else if (notices()) {
          <pre dir="ltr" role="document" tabindex="0">{{ notices() }}</pre>
        } @else {
          <app-spinner />
        }
      </app-modal-content>
    </app-modal>
  `,
  styles: `
    .head {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }

    .pdf {
      height: min(700px, 100dvh - 240px);
    }

    iframe {
      width: 100%;
      height: 400px;
      border: 0;
    }

    pre {
      max-height: calc(100dvh - 240px);
      overflow: auto;
      font: var(--type-meta);
      font-family: var(--font-mono);
      white-space: pre-wrap;
      overflow-wrap: anywhere;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LegalDocumentModalComponent implements OnInit {
  readonly document = input.required<LegalDocument>();
  readonly closed = output<void>();
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(GlobalDialogMessageService);

  protected readonly title = computed(() => `dashboard.settings.legalNotice.${this.document()}`);
  /**
   * The path of the PDF, or null for a document of another kind; the template chooses its branch
   * and the modal's width by it. In the default edition, terms_of_use gives
   * tolvarin_terms_of_use_, then the user's language and .pdf; other editions lack the prefix.
   */
  protected readonly pdf = computed(() => {
    const key = this.document();
    const edition = this.session.appType === Brands.Tolvarin ? 'tolvarin_' : '';
    const isPdf = key === 'privacy_policy' || key === 'terms_of_use';
    return isPdf ? `./assets/pdf/${edition}${key}_${this.session.userLanguage}.pdf` : null;
  });
  /** Empty while they load, null if they could not be loaded. */
  protected readonly notices = signal<string | null>('');

  ngOnInit(): void {
    // The required input can't be read in the constructor yet, so the check waits until here.
    if (this.document() === 'licenses') void this.loadNotices();
  }

  /** The pages exist in German and English. */
  protected pageFile(): string {
    // The theme comes before the language: imprint in the dark theme gives
    // imprint_darkmode_en.html for an English user and imprint_darkmode.html for a German one.
    // Every language but German gets the English page.
    const theme = this.session.theme === 'dark' ? '_darkmode' : '';
    const language = this.session.userLanguage === Language.DE ? '' : '_en';
    return `./assets/html/${this.document()}${theme}${language}.html`;
  }

  protected async loadNotices(): Promise<void> {
    // Also called by the retry button, where going back from null to the empty string replaces the
    // error with the spinner.
    this.notices.set('');
    const file = await fetchFile(ossFile);
    // A missing file stays null here, which the template shows as a failed load.
    this.notices.set(file && (await file.text()));
  }

  protected async downloadDocument(path: string): Promise<void> {
    const file = await fetchFile(path);
    // Saved under the plain key, such as privacy_policy.pdf, without the edition and language that
    // the path contains.
    if (file) saveAsFile(file, `${this.document()}.pdf`);
    else
      this.messages.showToastWithHtml(DialogMessageKind.error, 'globalError.RequestFailed.title').subscribe();
  }
}
