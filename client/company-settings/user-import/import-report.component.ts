/*
 * Presents the result of a finished run as a dialog with paragraphs of text, a list of failed
 * steps and a table of refused users. All of it comes in through inputs, and the last two parts
 * appear only if they have entries. The dialog is wider, 900 instead of 400, when there is a table
 * to show. Ordinary closing is disabled, so closed is emitted by the button in the footer.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import type { UserImportProblem } from '@core/models/people/user-import';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { TranslateService } from '@ngx-translate/core';
import { ConflictUserModalComponent } from './conflict-user-modal.component';
import { importColumns } from './list/import-columns';
import type { PlanStep } from './matching/plan-run';

/**
 * Applies to each step separately, not to the report as a whole.
 */
const MOST_NAMES_SHOWN = 50;

/** Ends an import or a comparison: what came of it, what failed, and whom the server refused. */
@Component({
  selector: 'app-import-report',
  imports: [ConflictUserModalComponent, DIALOG_PARTS],
  template: `
    <app-modal [width]="refusedUsers().length ? 900 : 400" [allowClose]="false">
      <app-modal-head>{{
        'dashboard.companySetting.user.wizard.conflict.modal.title' | translate
      }}</app-modal-head>
      <app-modal-content tabindex="0">
        @for (text of texts(); track text) {
          <p>{{ text | translate: parameters() }}</p>
        }
        @if (failedSteps().length) {
          <ul>
            @for (step of failedSteps(); track step.text) {
              <li>{{ step.text | translate: step }}</li>
            }
          </ul>
        }
        @if (refusedUsers().length) {
          <p>{{ 'dashboard.companySettings.user.wizard.report.refused' | translate }}</p>
          <app-conflict-user-modal [users]="refusedUsers()" [columnDefs]="columns" />
        }
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.companySettings.user.wizard.finish.button"
          buttonType="containedButton"
          (clicked)="closed.emit()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    app-conflict-user-modal {
      --under: var(--raised);
    }

    p,
    ul {
      margin-block-end: var(--space-2);
    }

    ul {
      padding-inline-start: var(--space-5);
      color: var(--text);
      list-style: disc;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ImportReportComponent {
  /** Translation keys, a paragraph each. */
  readonly texts = input.required<readonly string[]>();
  /**
   * One set of values for the placeholders of all the texts, so a name must mean the same in each
   * paragraph.
   */
  readonly parameters = input<Record<string, unknown>>({});
  /**
   * Lists the subjects that failed under each step. The list follows the map's insertion order.
   */
  readonly failures = input<ReadonlyMap<PlanStep, readonly string[]>>(new Map());
  readonly refusedUsers = input<readonly UserImportProblem[]>([]);
  readonly closed = output<void>();

  /**
   * Built once, at construction, from the translation service.
   */
  protected readonly columns = importColumns(inject(TranslateService));
  /**
   * Each entry is itself passed to the translate pipe as parameters, so the translation of a step
   * can place the joined names with the placeholder what. Map keys are unique, which keeps text
   * unique for tracking.
   */
  protected readonly failedSteps = computed(() =>
    [...this.failures()].map(([step, subjects]) => {
      // With 53 subjects this is 3, so the first 50 are followed by ", … (+3)". With 50 or fewer
      // it is zero or negative and nothing is appended.
      const more = subjects.length - MOST_NAMES_SHOWN;
      return {
        text: `dashboard.companySettings.user.wizard.report.step.${step}`,
        what: subjects.slice(0, MOST_NAMES_SHOWN).join(', ') + (more > 0 ? `, … (+${more})` : ''),
      };
    }),
  );
}
