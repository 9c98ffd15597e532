/*
 * Asks for the format of a CSV file in a dialog and reports the answer through a single output.
 * Three signals start from the default configuration and are bound both ways to the select boxes
 * and the toggle, so they hold the current choice at any moment. Confirming builds a configuration
 * from them, while closing the dialog emits null. The export itself is left to the listener.
 */
import { ChangeDetectionStrategy, Component, output, signal } from '@angular/core';
import { CSVDelimiters, CsvExportConfig, LineEndings } from '@base/csv';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { SelectBoxComponent } from '@kit/selection/select-box.component';

/**
 * Shared by all dialogs and only read: each one copies the values into its own signals, so a
 * choice does not carry over to the next dialog.
 */
const DEFAULTS = new CsvExportConfig();

/** Asks how the exported file is to be written. */
@Component({
  selector: 'app-export-options',
  imports: [DIALOG_PARTS, SelectBoxComponent, ToggleComponent],
  template: `
    @let quoteLabel = 'dashboard.companySettings.user.export.modal.wrapInQuotes' | translate;
    <app-modal [width]="600" (close)="closed.emit(null)">
      <app-modal-head>{{ 'dashboard.companySettings.user.export.modal.title' | translate }}</app-modal-head>
      <app-modal-content>
        <div>
          <app-select-box
            [label]="'dashboard.companySettings.user.export.modal.delimiter' | translate"
            [showLabel]="true"
            [options]="delimiters"
            [(value)]="delimiter"
          />
          <app-select-box
            [label]="'dashboard.companySettings.user.export.modal.lineEnding' | translate"
            [showLabel]="true"
            [options]="lineEndings"
            [(value)]="lineEnding"
          />
          <app-toggle [labelOn]="quoteLabel" [(value)]="wrapInQuotes" />
        </div>
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.companySettings.user.export.modal.export"
          buttonType="containedButton"
          (clicked)="confirm()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    div {
      display: grid;
      gap: var(--space-3);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ExportOptionsComponent {
  /**
   * Null means closed without confirming. A listener has to check for it, because a default
   * parameter such as the one of `exportUsers` replaces only undefined, not null.
   */
  readonly closed = output<CsvExportConfig | null>();

  /**
   * `value` goes into the configuration and `text` is a translation key. The default delimiter has
   * to be among these values for the box to start on a matching option.
   */
  protected readonly delimiters = [
    { value: CSVDelimiters.Comma, text: 'dashboard.companySettings.user.export.modal.delimiter.comma' },
    {
      value: CSVDelimiters.Semicolon,
      text: 'dashboard.companySettings.user.export.modal.delimiter.semicolon',
    },
    { value: CSVDelimiters.Tab, text: 'dashboard.companySettings.user.export.modal.delimiter.tab' },
  ];
  protected readonly lineEndings = [
    { value: LineEndings.CRLF, text: 'dashboard.companySettings.user.export.modal.lineEnding.CRLF' },
    { value: LineEndings.LF, text: 'dashboard.companySettings.user.export.modal.lineEnding.LF' },
  ];
  protected readonly delimiter = signal(DEFAULTS.delimiter);
  protected readonly lineEnding = signal(DEFAULTS.lineEnding);
  protected readonly wrapInQuotes = signal(DEFAULTS.wrapInQuotes);

  protected confirm(): void {
    // The arguments go by position: delimiter, line ending, quotes.
    this.closed.emit(new CsvExportConfig(this.delimiter(), this.lineEnding(), this.wrapInQuotes()));
  }
}
