/*
 * Keeps one shared list of attributes in step with the selected organisation and with the changes
 * made here. Selecting another organisation, or a change in the right to read, starts a reload.
 * Creating, editing and removing pass through `change`, which applies the server's answer to the
 * list without loading it again.
 */
import { inject, Injectable, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ManageService } from '@api/manage/manage.service';
import { type ComponentLog, LOG } from '@core/logging/log';
import { CompanyUserAttribute } from '@core/models/people/user-attribute';
import { ApiError } from '@core/request/api-error';
import { BehaviorSubject, firstValueFrom, type Observable, type Subscription } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';

/** The user attributes of the organisation that is selected in the administration. */
@Injectable({ providedIn: 'root' })
export class UserAttributesService {
  private readonly admin = inject(CompanySettingsService);
  private readonly manage = inject(ManageService);

  private readonly list = new BehaviorSubject<readonly CompanyUserAttribute[] | null>(null);
  private readonly failed = signal(false);
  /**
   * Zero stands for no organisation, as the subscription below ignores such an id.
   */
  private companyId = 0;
  private mayList = false;
  private request?: Subscription;

  /** Null while the list is loading; empty without the right to read it, and after a failure. */
  readonly attributes$ = this.list.asObservable();
  /**
   * `requireSync` works because a `BehaviorSubject` emits on subscription, which also keeps
   * undefined out of the type.
   */
  readonly attributes = toSignal(this.list, { requireSync: true });
  readonly hasFailed = this.failed.asReadonly();

  constructor() {
    this.admin.selectedCompany$.subscribe(({ id, permissions }) => {
      // An unchanged id still leads to a reload if the right has changed.
      if (!id || (id === this.companyId && permissions.adminEditCompanySettings === this.mayList)) return;
      this.companyId = id;
      this.mayList = permissions.adminEditCompanySettings;
      this.reload();
    });
    // The next visit asks again for what did not arrive.
    this.admin.left$.subscribe(() => {
      if (!this.request || this.request.closed) return;
      this.request.unsubscribe();
      // Makes the same organisation look new: if 5 is left while loading, its next emission
      // differs from 0 and loads again.
      this.companyId = 0;
    });
  }

  reload(): void {
    // Cancels the running request, so a late answer for the former organisation cannot overwrite
    // the new list.
    this.request?.unsubscribe();
    this.failed.set(false);
    if (!this.mayList) return this.list.next([]);
    this.list.next(null);
    this.request = this.manage.listCompanyUserAttributes(this.companyId).subscribe((answer) => {
      this.failed.set(answer instanceof ApiError);
      this.list.next(answer instanceof ApiError ? [] : answer);
    });
  }

  /** Loads the list again. The old one shows until the new one is there. */
  async readLatest(): Promise<readonly CompanyUserAttribute[] | ApiError> {
    const { companyId } = this;
    const latest = await firstValueFrom(this.manage.listCompanyUserAttributes(companyId));
    // A failure leaves the old list in place and does not set `hasFailed`.
    if (!(latest instanceof ApiError) && companyId === this.companyId) this.list.next(latest);
    return latest;
  }

  createAttribute(name: string, isVisible: boolean): Promise<true | ApiError> {
    const answer$ = this.manage.createCompanyUserAttribute(this.companyId, name, isVisible);
    return this.change(answer$, (list, created) => [...list, created]);
  }

  editAttribute({ id, name, isVisible }: CompanyUserAttribute): Promise<true | ApiError> {
    const answer$ = this.manage.editCompanyUserAttribute(this.companyId, id, name, isVisible);
    return this.change(answer$, (list, edited) => list.map((other) => (other.id === id ? edited : other)));
  }

  removeAttribute({ id }: CompanyUserAttribute): Promise<true | ApiError> {
    const answer$ = this.manage.deleteCompanyUserAttribute(this.companyId, id);
    return this.change(answer$, (list) => list.filter((other) => other.id !== id));
  }

  @LOG('UserAttributesService')
  getLog(): Promise<ComponentLog> {
    return Promise.resolve({ company: !!this.companyId, attributes$: this.list.value });
  }

  /** An answer that comes after another organisation was selected does not touch that one's list. */
  private async change<T>(
    answer$: Observable<T | ApiError>,
    apply: (list: readonly CompanyUserAttribute[], answer: T) => CompanyUserAttribute[],
  ): Promise<true | ApiError> {
    const { companyId } = this;
    const answer = await firstValueFrom(answer$);
    if (answer instanceof ApiError) {
      // The change may have been made even though no answer came, so the list is read again. The
      // caller gets the error without waiting for that.
      if (answer.isUnanswered) void this.readLatest();
      return answer;
    }
    // A list that is still loading is null and left alone. The change counts as successful all the
    // same.
    if (companyId === this.companyId && this.list.value) this.list.next(apply(this.list.value, answer));
    return true;
  }
}
