/*
 * Simulates a login to a directory server and shows the steps it took. The report signal chooses
 * the view: while it is null the dialog asks for an address, and once it is set a table of the
 * steps takes its place. A failed request leaves the report null, so the error appears beside the
 * address and the test can be repeated. The address is written straight into a signal owned by the
 * caller.
 */
import {
  ChangeDetectionStrategy,
  Component,
  inject,
  input,
  output,
  signal,
  type WritableSignal,
} from '@angular/core';
import { CompanyService } from '@api/company/company.service';
import { ApiError } from '@core/request/api-error';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { NameModalComponent } from '@kit/modal/name-modal.component';
import { SimpleTableComponent } from '@kit/table/simple-table.component';
import { firstValueFrom } from 'rxjs';

/**
 * Style classes by the type of a step; a step of type warn, for instance, is shown with
 * warning-message.
 */
const TINTS = { info: 'info-message', warn: 'warning-message', error: 'error-message' };

/** Asks for an address, then shows how a login with it would go. */
@Component({
  selector: 'app-ldap-test-login',
  imports: [DIALOG_PARTS, NameModalComponent, SimpleTableComponent],
  template: `
    @if (report(); as steps) {
      <app-modal [width]="750" (close)="closed.emit()">
        <app-modal-head>{{
          'dashboard.companySettings.ldap.newModal.testLogin.title' | translate
        }}</app-modal-head>
        <app-modal-content>
          <app-simple-table
            [items]="steps"
            [headerItems]="[
              {
                key: 'depth',
                val: 'dashboard.companySettings.ldap.newModal.testLogin.result.table.depth' | translate,
              },
              {
                key: 'type',
                val: 'dashboard.companySettings.ldap.newModal.testLogin.result.table.type' | translate,
              },
              {
                key: 'text',
                val: 'dashboard.companySettings.ldap.newModal.testLogin.result.table.message' | translate,
              },
            ]"
          />
        </app-modal-content>
      </app-modal>
    } @else {
      <app-name-modal
        heading="dashboard.companySettings.ldap.newModal.testLogin.title"
        label="dashboard.companySettings.ldap.newModal.testLogin.email"
        confirm="dashboard.companySettings.ldap.newModal.testLogin.ok"
        [name]="email()() ?? ''"
        [error]="error()"
        [isSaving]="isRunning()"
        (nameChange)="email().set($event)"
        (submitted)="testLoginToServer()"
        (dismissed)="closed.emit()"
      />
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LdapTestLoginComponent {
  readonly companyId = input.required<number>();
  readonly serverId = input.required<number>();
  /** The page's, so that the address stays from one test to the next. */
  readonly email = input.required<WritableSignal<string | null>>();
  readonly closed = output<void>();
  private readonly companyApi = inject(CompanyService);

  /**
   * Null until a test has succeeded. Nothing here sets it back, so another test needs the dialog
   * to be opened again.
   */
  protected readonly report = signal<object[] | null>(null);
  protected readonly isRunning = signal(false);
  protected readonly error = signal('');

  /**
   * Clears the previous error first, so that an old message does not stand beside a running test.
   */
  protected async testLoginToServer(): Promise<void> {
    this.isRunning.set(true);
    this.error.set('');
    // The double call on email reads the input to get the caller's signal, then that signal to get
    // the address. It is still null if nothing has been typed, although the box shows an empty
    // text.
    const answer = await firstValueFrom(
      this.companyApi.simulateLogin(this.companyId(), this.serverId(), this.email()()),
    );
    this.isRunning.set(false);
    // An error without a message of its own falls back to a general text. Otherwise each step is
    // copied with a designClass added, which leaves the objects of the answer unchanged.
    if (answer instanceof ApiError) this.error.set(answer.message ?? 'globalError.RequestFailed.title');
    else this.report.set(answer.map((step) => ({ ...step, designClass: TINTS[step.type] })));
  }
}
