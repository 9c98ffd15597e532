/*
 * Collects the data of a new group in a draft and saves it in one go when the last step is
 * confirmed. The draft is shared by the steps, while two signals here tell the template whether a
 * save is running and how it ended. Saving does not close the wizard by itself; the outcome is
 * kept for display.
 */
import { ChangeDetectionStrategy, Component, inject, input, output, signal } from '@angular/core';
import { Brands } from '@base/brands';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { WizardStepComponent } from '@kit/wizard/wizard-step.component';
import { WizardComponent } from '@kit/wizard/wizard.component';
import { WizardPreviousDirective } from '@kit/wizard/wizard.directives';
import { TranslatePipe } from '@ngx-translate/core';
import { GroupNoticeComponent } from './group-notice.component';
import { UserGroupWizardCommunicationComponent } from './user-group-wizard-communication.component';
import { UserGroupWizardInformationComponent } from './user-group-wizard-information.component';
import { UserGroupWizardMembersComponent } from './user-group-wizard-members.component';
import { injectGroupDraft, type SaveOutcome } from './group-draft';

/** Creates a contact group in three steps. Nothing is sent before the last one is confirmed. */
@Component({
  selector: 'app-user-group-wizard',
  imports: [
    ButtonComponent,
    FormRedirectionGuardComponent,
    FullscreenModalComponent,
    GroupNoticeComponent,
    TranslatePipe,
    UserGroupWizardCommunicationComponent,
    UserGroupWizardInformationComponent,
    UserGroupWizardMembersComponent,
    WizardComponent,
    WizardPreviousDirective,
    WizardStepComponent,
  ],
  templateUrl: './user-group-wizard.component.html',
  styleUrl: './group-form.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserGroupWizardComponent {
  /** Called after each try to save, as even a failed one may have changed something. */
  readonly onChange = input.required<() => void>();
  readonly closed = output<void>();

  protected readonly draft = injectGroupDraft();
  protected readonly isSaving = signal(false);
  /**
   * Null until the first save has finished, then the latest outcome, including a successful one.
   */
  protected readonly outcome = signal<SaveOutcome | null>(null);

  constructor() {
    // For one brand the limit starts switched on, for the others off. Field initialisers run
    // before the constructor body, so the draft already exists, and inject is still allowed here.
    this.draft.limitCommunication.set(inject(TolvarinService).appType === Brands.Ostrel);
  }

  protected async createUserGroup(): Promise<void> {
    this.isSaving.set(true);
    // Set in the same turn as the saving flag is cleared, with no await between them, so no
    // rendering falls between the end of saving and its outcome.
    this.outcome.set(await this.draft.save());
    this.isSaving.set(false);
    this.onChange()();
  }
}
