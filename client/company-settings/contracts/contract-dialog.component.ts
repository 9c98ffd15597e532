/*
 * Shows a contract in a frame, prints it and has it signed. The text is filled with the signer's
 * data if the contract carries a signature, else with blanks, and what is being typed into the
 * fields does not alter it. Signing checks the required fields, sends them and closes the dialog
 * on success; a refusal appears in the footer and leaves the dialog open. The typed data lives in
 * a signal owned by the page, so closing the dialog doesn't discard it.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  DOCUMENT,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  viewChild,
  type WritableSignal,
} from '@angular/core';
import type { Contract } from '@api/company/contract';
import { type ContractSigner, ContractsService } from '@api/company/contracts.service';
import { escapeHtml } from '@base/text/escape-html';
import { ApiError } from '@core/request/api-error';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { DocumentFrameComponent } from '../document-frame/document-frame.component';
import {
  hasRequiredValues,
  type RecordField,
  RecordFieldsComponent,
} from '../record-form/record-fields.component';
import { NOBODY, replacePlaceholders, signerOf } from './contract-text';

const T = 'dashboard.companySettings.contracts';

/**
 * Serves both the display and the check in `sign`, so a field marked as required here is also
 * demanded there.
 */
const FIELDS: RecordField<ContractSigner>[] = [
  {
    key: 'firstName',
    label: `${T}.form.firstName`,
    required: true,
    isShort: true,
    heading: `${T}.form.head`,
  },
  { key: 'lastName', label: `${T}.form.lastName`, required: true, isShort: true },
  { key: 'company', label: `${T}.form.company`, required: true, isShort: true },
  { key: 'street', label: `${T}.form.street`, required: true, isShort: true },
  { key: 'city', label: `${T}.form.city`, required: true, isShort: true },
  { key: 'zip', label: `${T}.form.postalcode`, required: true, isShort: true },
  { key: 'country', label: `${T}.form.country`, required: true, isShort: true },
];

/** A contract to read, print and sign. It closes with true once it is signed. */
@Component({
  selector: 'app-contract-dialog',
  imports: [
    AlertComponent,
    DIALOG_PARTS,
    DocumentFrameComponent,
    FormRedirectionGuardComponent,
    RecordFieldsComponent,
  ],
  template: `
    <app-form-redirection-guard [visible]="true" [disableAutomaticClosing]="true">
      <app-modal [width]="750" [allowClose]="!isSigning()" (close)="closed.emit(false)">
        <app-modal-head
          ><bdi>{{ contract().description }}</bdi></app-modal-head
        >
        <app-modal-content>
          <app-document-frame
            [source]="source()"
            [label]="contract().description"
            (loaded)="shown.set($event.document)"
          />
          @if (showForm()) {
            <app-record-fields
              [fields]="fields"
              [record]="signer()()"
              (recordChange)="signer().set($event)"
            />
          }
        </app-modal-content>
        <app-modal-footer>
          <div class="foot">
            @if (error()) {
              <app-alert type="danger">{{ error() | translate }}</app-alert>
            }
            <app-button
              text="dashboard.companySettings.contracts.print"
              buttonType="textButton"
              [disabled]="!shown()"
              (clicked)="print()"
            />
            @if (showForm() || contract().signature) {
              <app-button
                [text]="
                  showForm()
                    ? 'dashboard.companySettings.contracts.sign'
                    : 'dashboard.companySettings.contracts.resign'
                "
                [buttonType]="showForm() ? 'containedButton' : 'textButton'"
                [loading]="isSigning()"
                (clicked)="showForm() ? sign() : showForm.set(true)"
              />
            }
          </div>
        </app-modal-footer>
      </app-modal>
    </app-form-redirection-guard>
  `,
  styleUrls: ['../record-form/form-foot.css'],
  styles: `
    app-record-fields {
      --short-width: 200px;
    }

    app-document-frame {
      height: min(400px, 50dvh);
    }

    app-document-frame:not(:last-child) {
      height: min(400px, 35dvh);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ContractDialogComponent {
  readonly contract = input.required<Contract>();
  readonly companyId = input.required<number>();
  /** The page's, so that what was typed serves the next contract too. */
  readonly signer = input.required<WritableSignal<ContractSigner>>();
  /**
   * False comes from the modal's own closing, which the template forbids while a signature is
   * being sent.
   */
  readonly closed = output<boolean>();
  private readonly contracts = inject(ContractsService);
  private readonly translations = inject(TranslateService);
  private readonly page = inject(DOCUMENT);
  private readonly lifetime = inject(DestroyRef);
  /**
   * Undefined while the fields are hidden, as they are for a contract that is already signed or
   * needs no signature.
   */
  private readonly form = viewChild(RecordFieldsComponent);

  protected readonly fields = FIELDS;
  /**
   * Starts anew with each contract, but can also be set: the button for signing again opens the
   * fields of a signed contract this way.
   */
  protected readonly showForm = linkedSignal(() => this.contract().required && !this.contract().signature);
  /**
   * The frame's document, null until it has loaded; the print button stays disabled until then.
   */
  protected readonly shown = signal<Document | null>(null);
  protected readonly isSigning = signal(false);
  protected readonly error = signal('');
  protected readonly source = computed(() => {
    const contract = this.contract();
    const text = replacePlaceholders(contract.text, signerOf(contract) ?? this.blanks());
    // The description is plain text and has to be escaped within the markup: "Terms <2>" would
    // otherwise be read as a tag.
    return { html: `<!doctype html><title>${escapeHtml(contract.description)}</title><body>${text}` };
  });

  /** A saved print takes its name from the window's title. */
  protected print(): void {
    // The title is changed on the surrounding page, while only the frame's window is printed. The
    // old title is put back right after the print call returns.
    const { title } = this.page;
    this.page.title = this.contract().description;
    this.shown()?.defaultView?.print();
    this.page.title = title;
  }

  protected async sign(): Promise<void> {
    if (this.isSigning()) return;
    // The first call reads the input, the second the signal it holds. Check and request use this
    // one snapshot, even if the user types on meanwhile.
    const signer = this.signer()();
    if (!hasRequiredValues(signer, FIELDS)) {
      this.error.set(`${T}.form.error`);
      // Nothing has been sent at this point, and `isSigning` is still false, so the user can
      // complete the fields and try again.
      return this.form()?.focusMissing();
    }
    this.error.set('');
    this.isSigning.set(true);
    const answer = await firstValueFrom(this.contracts.sign(this.contract().id, this.companyId(), signer));
    this.isSigning.set(false);
    // The dialog may be destroyed before the answer arrives, and Angular throws when a destroyed
    // component's output emits.
    if (answer instanceof ApiError) this.error.set(answer.textOr(`${T}.signFailed`));
    else if (!this.lifetime.destroyed) this.closed.emit(true);
  }

  /** What an unsigned contract shows in the signer's place. */
  private blanks(): ContractSigner {
    // Three texts cover the whole address block: the one for the name goes into `firstName` and
    // the one for the city into `zip`. Last name and city keep the values of `NOBODY`.
    const [firstName, street, zip] = [`${T}.blank.name`, `${T}.blank.street`, `${T}.blank.city`].map(
      (key) => this.translations.instant(key) as string,
    );
    return { ...NOBODY, firstName, street, zip };
  }
}
