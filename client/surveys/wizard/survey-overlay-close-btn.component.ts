/*
 * Decides whether the wizard may close at once or must first ask about unsaved work. checkBack
 * either emits onDiscard directly or opens the warning, whose buttons emit onDiscard or
 * onCallDraft. The component saves and closes nothing itself; that is left to whoever listens. The
 * same test, hasWork, is registered with FormCare, so both ways of leaving agree on what counts as
 * work.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, output, signal } from '@angular/core';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { FormCare } from '@kit/modal/form-care';
import { hasEdits } from './survey-content';
import type { SurveyForm } from './survey-form';

/** The wizard's way out: it asks whether the work is to be kept as a draft. */
@Component({
  selector: 'app-survey-overlay-close-btn',
  imports: [DIALOG_PARTS, IconButtonComponent],
  template: `
    <app-icon-button hoverText="label.close" icon="close" (clicked)="checkBack()" />
    @if (showWarningModal()) {
      <app-modal [width]="480" (close)="showWarningModal.set(false)">
        <app-modal-head>{{
          (editMode() ? 'dashboard.surveys.closeWarning.titleEdit' : 'dashboard.surveys.closeWarning.title')
            | translate
        }}</app-modal-head>
        <app-modal-content>
          <p>
            {{
              (editMode()
                ? 'dashboard.surveys.closeWarning.cancelEdit.' + (isDraft() ? 'draft' : 'active')
                : 'dashboard.surveys.closeWarning.cancelCreate'
              ) | translate
            }}
          </p>
          @if (!form()?.details?.name && isDraft()) {
            <p>{{ 'dashboard.surveys.closeWarning.draftNotice' | translate }}</p>
          }
        </app-modal-content>
        <app-modal-footer>
          <app-button
            class="danger"
            [text]="editMode() ? 'dashboard.surveys.closeWarning.confirmEdit' : 'globalError.action.Delete'"
            [buttonType]="isDraft() ? 'textButton' : 'containedButton'"
            [disabled]="isLoading()"
            (clicked)="onDiscard.emit()"
          />
          @if (isDraft()) {
            <app-button
              [text]="
                editMode()
                  ? 'dashboard.surveys.closeWarning.draftEdit'
                  : 'dashboard.surveys.closeWarning.draft'
              "
              buttonType="containedButton"
              [disabled]="!form()?.details?.name"
              [loading]="isLoading()"
              (clicked)="onCallDraft.emit()"
            />
          }
        </app-modal-footer>
      </app-modal>
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SurveyOverlayCloseBtnComponent {
  /** None while it loads: then there is nothing to lose. */
  readonly form = input<SurveyForm | null>(null);
  readonly editMode = input(false);
  readonly isLoading = input(false);
  /**
   * Also emitted when there was nothing to lose, so a listener must treat it as a plain close too.
   */
  readonly onDiscard = output<void>();
  /**
   * Can be emitted only for a draft that has a name, since the button is otherwise absent or
   * disabled.
   */
  readonly onCallDraft = output<void>();

  protected readonly showWarningModal = signal(false);
  /**
   * False while no form is there, so the draft button and the notice stay hidden until the status
   * is known.
   */
  protected readonly isDraft = computed(() => this.form()?.details.status === 'draft');

  constructor() {
    // Passed as a function, so that the form is examined at the moment of asking and not when this
    // component is created.
    inject(FormCare).askWhile(() => this.hasWork());
  }

  checkBack(): void {
    if (this.hasWork()) this.showWarningModal.set(true);
    else this.onDiscard.emit();
  }

  /**
   * Worked out on each call and not kept as a computed value: edits change the form in place, and
   * no signal would report them. A running save counts as work even without edits, because its
   * outcome is still open.
   */
  private hasWork(): boolean {
    const form = this.form();
    return !!form && (this.isLoading() || hasEdits(form));
  }
}
