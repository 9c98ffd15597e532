/*
 * Loads the link of one item on start and lets the user create, switch or delete it. Each call to
 * ShareService goes through request, which holds the loading state and clears the last failure.
 * The share signal takes only server answers, and the link's status and date are derived from it.
 * When a change fails, the link is loaded again and the result is judged by what is then known.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  type OnInit,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { ShareService } from '@api/files/share.service';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { injectCopy } from '@core/dialogs/inject-copy';
import { type ShareLink, ShareLinkStatus } from '@core/models/files/share-link';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { selectPermissions } from '@core/store/permissions';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { PasswordFormComponent } from '@kit/controls/password-form.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { Store } from '@ngrx/store';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import dayjs from 'dayjs';
import { firstValueFrom, type Observable } from 'rxjs';
import { isFile, type StorageItem } from '../storage/storage-items';

/** Creates, switches and deletes the public link of a file or folder. It shows only what the server has confirmed. */
@Component({
  selector: 'app-manage-share-link-modal',
  imports: [
    AlertComponent,
    DIALOG_PARTS,
    FocusOnInitDirective,
    FormsModule,
    IconComponent,
    LabelInputComponent,
    LoadFailedComponent,
    PasswordFormComponent,
    SpinnerComponent,
    ToggleComponent,
  ],
  templateUrl: './manage-share-link-modal.component.html',
  styleUrls: ['./manage-share-link-modal.component.css', './shown-address.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ManageShareLinkModalComponent implements OnInit {
  readonly file = input.required<StorageItem>();
  readonly closed = output<void>();
  private readonly shares = inject(ShareService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly lifetime = inject(DestroyRef);
  protected readonly copy = injectCopy('dashboard.cloud.shareLink.copy.success');
  protected readonly userPermissions = inject(Store).selectSignal(selectPermissions);

  /** Undefined until the server has said whether there is a link. */
  protected readonly share = signal<ShareLink | null | undefined>(undefined);
  protected readonly loading = signal(false);
  protected readonly hasChangeFailed = signal(false);
  /** Another device has made the link while this dialog offered to. */
  protected readonly isNewElsewhere = signal(false);
  protected readonly password = signal('');
  /**
   * Follows the link but can be switched by the user before one is created.
   */
  protected readonly isProtected = linkedSignal(() => !!this.share()?.isProtected);
  private readonly isActive = computed(() => this.share()?.status === ShareLinkStatus.Active);
  /**
   * A writable copy of isActive for the control, which may run ahead of the server until
   * changeLinkStatus settles it.
   */
  protected readonly statusSwitch = linkedSignal(this.isActive);
  protected readonly lacksPassword = computed(() => this.isProtected() && !this.password());
  protected readonly createdOn = computed(() =>
    dayjs.unix(this.share()?.created ?? 0).format('DD.MM.YY | HH:mm'),
  );
  /**
   * Exactly one of the two is set, in the argument order of ShareService.
   */
  private readonly ids = computed((): [fileId: number | null, folderId: number | null] => {
    const item = this.file();
    return isFile(item) ? [item.id, null] : [null, item.id];
  });

  ngOnInit(): void {
    void this.load();
  }

  protected async load(): Promise<void> {
    const link = await this.request(this.shares.get(...this.ids()));
    // After a failure the signal keeps its value, which on the first load is undefined.
    if (!(link instanceof ApiError)) this.share.set(link);
  }

  protected async generateLink(): Promise<void> {
    if (this.loading() || this.lacksPassword()) return;
    const former = await this.request(this.shares.get(...this.ids()));
    // Null means that there is no link yet. A failed lookup does not stop the creation either.
    if (former !== null && !(former instanceof ApiError)) {
      this.isNewElsewhere.set(true);
      return this.share.set(former);
    }
    const link = await this.request(
      this.shares.create(...this.ids(), this.isProtected() ? this.password() : undefined),
    );
    if (!(link instanceof ApiError)) return this.share.set(link);
    // The creation may have worked although its answer was lost. If a link turns up now, no
    // failure is shown.
    await this.load();
    if (this.share()) return;
    const isForbidden = link.shortMessage === ServerErrorCode.NoPermission;
    this.messages.showFailure(
      link,
      isForbidden ? GlobalErrorKey.NoPermissionShareLink : GlobalErrorKey.Unknown,
    );
  }

  protected async changeLinkStatus(): Promise<void> {
    const ids = this.ids();
    // Taken before the request, since isActive follows the new link afterwards.
    const wasActive = this.isActive();
    const link = await this.request(wasActive ? this.shares.revoke(...ids) : this.shares.reactivate(...ids));
    if (link instanceof ApiError) await this.load();
    else this.share.set(link);
    // Set after the last request, because request clears it. An unchanged status counts as
    // failure, whatever the first answer was.
    this.hasChangeFailed.set(this.isActive() === wasActive);
    // Needed for failures: if isActive is true before and after, the linked signal does not
    // recompute and would keep the position the user gave the switch.
    this.statusSwitch.set(this.isActive());
  }

  protected async deleteLink(): Promise<void> {
    if (this.loading()) return;
    const answer = await this.request(this.shares.delete(...this.ids()));
    if (answer !== true) await this.load();
    // An unsuccessful answer still closes the dialog if the reload finds no link, as it is gone
    // then. If the reload fails too, the old link remains and the failure shows.
    if (answer !== true && this.share()) this.hasChangeFailed.set(true);
    else if (!this.lifetime.destroyed) this.closed.emit();
  }

  private async request<T>(answer$: Observable<T>): Promise<T> {
    this.loading.set(true);
    this.hasChangeFailed.set(false);
    // Refusals come back as ApiError values, so the loading state is reset for them as well.
    const answer = await firstValueFrom(answer$);
    this.loading.set(false);
    return answer;
  }
}
