/*
 * Loads the given group into a draft, then saves that draft on request and reports how it went.
 * The draft does the reading and writing, while the component keeps the load state, the saving
 * flag and the last unsuccessful outcome as signals. Control runs from ngOnInit through load to
 * submitEditing, which closes the editor on success and keeps it open otherwise.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  inject,
  input,
  type OnInit,
  output,
  signal,
} from '@angular/core';
import { UserGroup } from '@core/models/people/user-group';
import { injectQuery } from '@core/request/query';
import { ButtonComponent } from '@kit/button/button.component';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TabItemComponent, TabsComponent } from '@kit/tabs/tabs.component';
import { TranslatePipe } from '@ngx-translate/core';
import { GroupNoticeComponent } from './group-notice.component';
import { UserGroupWizardCommunicationComponent } from './user-group-wizard-communication.component';
import { UserGroupWizardInformationComponent } from './user-group-wizard-information.component';
import { UserGroupWizardMembersComponent } from './user-group-wizard-members.component';
import { injectGroupDraft, type SaveOutcome } from './group-draft';

/** Changes a contact group. Save acts on all three tabs. */
@Component({
  selector: 'app-user-group-edit',
  imports: [
    AlertComponent,
    ButtonComponent,
    FormRedirectionGuardComponent,
    FullscreenModalComponent,
    GroupNoticeComponent,
    LoadFailedComponent,
    SpinnerComponent,
    TabItemComponent,
    TabsComponent,
    TranslatePipe,
    UserGroupWizardCommunicationComponent,
    UserGroupWizardInformationComponent,
    UserGroupWizardMembersComponent,
  ],
  templateUrl: './user-group-edit.component.html',
  styleUrl: './group-form.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserGroupEditComponent implements OnInit {
  readonly userGroupToEdit = input.required<UserGroup>();
  /** Called after each try to save, as even a failed one may have changed something. */
  readonly onChange = input.required<() => void>();
  readonly closed = output<void>();
  private readonly lifetime = inject(DestroyRef);
  private readonly query = injectQuery();

  protected readonly draft = injectGroupDraft();
  protected readonly state = signal<'loading' | 'loaded' | 'failed'>('loading');
  protected readonly isSaving = signal(false);
  protected readonly failure = signal<SaveOutcome | null>(null);

  /**
   * Loading starts here and not in the constructor because required inputs have no value yet while
   * the class is being constructed, and reading userGroupToEdit there would throw.
   */
  ngOnInit(): void {
    void this.load();
  }

  protected async load(): Promise<void> {
    this.state.set('loading');
    // The draft answers with a truthy or falsy result, which picks the final state. Setting
    // 'loading' first means a repeated call also leaves 'failed' behind while it runs.
    this.state.set((await this.draft.load(this.userGroupToEdit(), this.query)) ? 'loaded' : 'failed');
  }

  protected async submitEditing(): Promise<void> {
    this.isSaving.set(true);
    const outcome = await this.draft.save();
    this.isSaving.set(false);
    // The first pair of parentheses reads the input signal, the second calls the function it
    // holds. This comes before the outcome is examined, so the caller hears of unsuccessful saves
    // too.
    this.onChange()();
    // The component may have been destroyed during the await, and emitting from an output of a
    // destroyed component throws, hence the check before closing.
    if (outcome !== 'saved') this.failure.set(outcome);
    else if (!this.lifetime.destroyed) this.closed.emit();
  }
}
