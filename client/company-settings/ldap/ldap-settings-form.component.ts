/*
 * Edits a draft of a directory server in tabs and sends it as an addition or a change. The record
 * fields write to the ldap signal, and save checks the group roles, sends the draft and sorts the
 * answer into success, refusal or a return to the form. For a stored server, send first fetches
 * the current state and lays the user's edits over it, so that changes made elsewhere in the
 * meantime are taken into account. The dialog cannot be closed by the user while a save is
 * running.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { CompanyService } from '@api/company/company.service';
import { LdapServer } from '@core/models/company/ldap-server';
import { ApiError } from '@core/request/api-error';
import { FeedbackService } from '@core/services/feedback.service';
import { ButtonComponent } from '@kit/button/button.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { findLatest, injectSharedEdits } from '@kit/modal/shared-edits';
import { TabItemComponent, TabsComponent } from '@kit/tabs/tabs.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { hasRequiredValues, namesOf, RecordFieldsComponent } from '../record-form/record-fields.component';
import { RefusalComponent } from '../refusal.component';
import { draftOf, fields, groupRolesOf, type LdapDraft, tabs } from './ldap-fields';

const T = 'dashboard.companySettings.ldap';

/**
 * Maps the short messages of a refusal to more helpful texts. Others yield undefined, and the
 * refusal component then has only the error itself to go by.
 */
const REFUSALS: Record<string, string | undefined> = {
  server_unavailable: `${T}.create.unavailableServer`,
  invalid_login: `${T}.create.invalidLogin`,
};

/** Adds a directory server or changes one. It closes with true once the server has taken the change. */
@Component({
  selector: 'app-ldap-settings-form',
  imports: [
    ButtonComponent,
    FocusOnInitDirective,
    FormRedirectionGuardComponent,
    FullscreenModalComponent,
    RecordFieldsComponent,
    RefusalComponent,
    TabItemComponent,
    TabsComponent,
    TranslatePipe,
  ],
  template: `
    <app-form-redirection-guard [visible]="true" (visibleChange)="closed.emit()">
      <app-fullscreen-modal #dialog [allowClose]="!isSaving()" (visibleChange)="closed.emit()">
        <div class="form">
          <h1>
            {{
              (isNew() ? 'dashboard.companySettings.ldap.add' : 'dashboard.companySettings.ldap.edit')
                | translate
            }}
          </h1>
          <app-tabs>
            @for (tab of tabs; track tab.title) {
              <app-tab-item [label]="tab.title | translate">
                <app-record-fields [appFocusOnInit]="$first" [fields]="tab.fields" [(record)]="ldap" />
              </app-tab-item>
            }
          </app-tabs>
          @if (failure(); as failure) {
            <app-refusal [error]="failure.error" [text]="failure.text" />
          }
          <div class="buttons">
            <app-button
              text="dashboard.companySettings.ldap.newModal.cancel"
              buttonType="textButton"
              (clicked)="dialog.leave()"
            />
            <app-button
              [text]="
                isNew()
                  ? 'dashboard.companySettings.ldap.newModal.save'
                  : 'dashboard.companySettings.ldap.newModal.edit'
              "
              buttonType="containedButton"
              [disabled]="!isValid()"
              [loading]="isSaving()"
              (clicked)="save()"
            />
          </div>
        </div>
      </app-fullscreen-modal>
    </app-form-redirection-guard>
  `,
  styles: `
    .form {
      display: flex;
      flex-direction: column;
      gap: var(--space-3);
      height: 100%;
    }

    h1 {
      font: var(--type-title);
    }

    app-tabs {
      flex: 1;
    }

    .buttons {
      display: flex;
      justify-content: flex-end;
      gap: var(--space-2);
      padding: var(--space-1);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LdapSettingsFormComponent {
  readonly selectedLdap = input.required<LdapServer>();
  readonly companyId = input.required<number>();
  readonly closed = output<void>();
  private readonly companyApi = inject(CompanyService);
  private readonly feedback = inject(FeedbackService);
  private readonly translations = inject(TranslateService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly tabs = tabs;
  /**
   * A writable copy that the fields may change without touching the input. If the parent passes
   * another server, the draft is built anew and the edits in it are lost.
   */
  protected readonly ldap = linkedSignal(() => draftOf(this.selectedLdap()));
  protected readonly isNew = computed(() => this.selectedLdap().id === null);
  /**
   * Looks at the fields of all tabs, so a required value that is empty on a tab out of view also
   * disables the button.
   */
  protected readonly isValid = computed(() => hasRequiredValues(this.ldap(), fields));
  protected readonly isSaving = signal(false);
  protected readonly failure = signal<{ error: ApiError; text?: string } | null>(null);
  /**
   * Each group lists properties that describe one thing together: where the server is reached, and
   * the account that reads from it.
   */
  private readonly edits = injectSharedEdits<LdapDraft>(namesOf(fields), [
    ['server', 'schema', 'port'],
    ['readUsername', 'readPassword'],
  ]);

  /**
   * Runs one save at a time and reports its outcome in the form. Refusals come back as values, so
   * the form stays open with the draft intact.
   */
  protected async save(): Promise<void> {
    if (this.isSaving()) return;
    // Malformed roles are caught before anything is sent. A new server with an empty box gives
    // null here, which '[]' stands in for so that it counts as valid.
    if (!isJson(groupRolesOf(this.ldap()) ?? '[]'))
      return this.failure.set({ error: new ApiError(), text: `${T}.create.invalidGroupRoles` });
    this.failure.set(null);
    this.isSaving.set(true);
    const answer = await this.send(this.ldap());
    this.isSaving.set(false);
    // Null means that the user chose to go on editing: neither a failure is shown nor the form
    // closed.
    if (answer === null) return;
    if (answer !== true)
      return this.failure.set({ error: answer, text: REFUSALS[answer.shortMessage ?? ''] });
    // Saving does not alter selectedLdap, so isNew still tells how the form was opened. Only an
    // addition is confirmed with a message, and that appears even if the form is gone by now.
    if (this.isNew()) {
      const text = this.translations.instant(`${T}.create.success`) as string;
      this.feedback.setFeedback({ type: 'success', text, milliseconds: 3000 });
    }
    // The component may have been destroyed during the requests, and a destroyed output throws on
    // emit.
    if (!this.lifetime.destroyed) this.closed.emit();
  }

  /** Null if the user turns back to the form. */
  private async send(wanted: LdapDraft): Promise<true | ApiError | null> {
    const [companyId, { id }] = [this.companyId(), wanted];
    // A new server has no stored state to compare with, so it is sent straight away.
    if (id === null) return firstValueFrom(this.companyApi.addLdap(companyId, serverOf(wanted)));
    // The input may be out of date by now, so the list is read again and searched for this id. An
    // error from this step ends the save before anything is written.
    const latest = findLatest(await firstValueFrom(this.companyApi.getLDAPs(companyId)), id);
    if (latest instanceof ApiError) return latest;
    // All three versions have the form's shape. Were the opened server compared raw, a null that
    // draftOf shows as an empty text would look like an edit by the user.
    const opened = draftOf(this.selectedLdap());
    const edits = await this.edits.layOver({ opened, latest: draftOf(latest), wanted });
    // Without edits the null is handed on and nothing is sent; otherwise the combined record goes
    // out, not the draft as typed.
    return edits && firstValueFrom(this.companyApi.editLdap(companyId, id, serverOf(edits.record)));
  }
}

/**
 * Assigning onto a new LdapServer gives an instance of the class again, which a plain draft is
 * not. The group roles come last so that the converted value replaces the raw text of the box.
 */
const serverOf = (draft: LdapDraft): LdapServer =>
  Object.assign(new LdapServer(), draft, { groupRoles: groupRolesOf(draft) });

/**
 * Tests the syntax only: '[]' and '5' both pass, while an empty text fails because JSON.parse
 * throws on it.
 */
function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}
