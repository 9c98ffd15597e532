/*
 * Sends invitations for the chosen people and groups and explains a failure to the user. If people
 * without a key stand in the way, the dialog offers to invite the others and sends again without
 * them. Other failures go through a chain of explanations, from the particular to the general, and
 * end in a banner or a notice. The members service keeps the error of the last attempt, which has
 * to be read before the next one starts.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { isKeysMissing, peopleWithoutKey } from '@api/channels/channel-keys';
import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import type { UserGroup } from '@core/models/people/user-group';
import { type Feedback, FeedbackService } from '@core/services/feedback.service';
import { selectPermissions } from '@core/store/permissions';
import { EncryptionService } from '@crypto/encryption.service';
import { RefusedSignatureService } from '@crypto/refused-signature.service';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { injectDialogs } from '@kit/modal/dialogs';
import { DepartedPeopleService } from '@messaging/chats/departed-people.service';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { UserPickerComponent } from '@widgets/user-picker/user-picker.component';
import { firstValueFrom } from 'rxjs';
import { ChatMembersService, NOBODY_NEW } from '../members/chat-members.service';

const TEXTS = 'dashboard.chats.sidebar.chatInfo.invitation';

/**
 * Contents for the notice that `explainFailure` opens; the entries share one shape, so one signal
 * can hold either.
 */
const notices = {
  whyNot: {
    width: 500,
    head: `${TEXTS}.encryptedChannelWarningContent.head`,
    lines: [`${TEXTS}.encryptedChannelWarningContent.1`, `${TEXTS}.encryptedChannelWarningContent.2`],
  },
  groupLacksKeys: {
    width: 525,
    head: `${TEXTS}.KGErrorModal.title`,
    lines: [`${TEXTS}.KGErrorModal.content.1`, `${TEXTS}.KGErrorModal.content.2`],
  },
};

/** Invites people and contact groups into a channel. */
@Component({
  selector: 'app-chat-invitation',
  imports: [
    DIALOG_PARTS,
    FormRedirectionGuardComponent,
    FormsModule,
    FullscreenModalComponent,
    LabelInputComponent,
    UserPickerComponent,
  ],
  providers: [ChatMembersService],
  templateUrl: './chat-invitation.component.html',
  styleUrl: './channel-dialog.css',
  styles: `
    .dialog {
      height: 100%;
    }

    app-user-picker {
      flex: 1;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatInvitationComponent {
  readonly chat = input.required<Chat>();
  readonly closed = output<void>();
  /**
   * Provided by this component, so the chat and the last error that it holds belong to this
   * dialog.
   */
  private readonly members = inject(ChatMembersService);
  private readonly encryption = inject(EncryptionService);
  private readonly departed = inject(DepartedPeopleService);
  private readonly refusedSignature = inject(RefusedSignatureService);
  private readonly feedback = inject(FeedbackService);
  private readonly translate = inject(TranslateService);
  private readonly dialogs = injectDialogs();
  private readonly destroyRef = inject(DestroyRef);
  protected readonly permissions = inject(Store).selectSignal(selectPermissions);

  protected readonly notices = notices;
  protected readonly selectedUsers = signal<User[]>([]);
  protected readonly selectedGroups = signal<UserGroup[]>([]);
  protected readonly invitationMessage = signal('');
  protected readonly isSending = signal(false);
  protected readonly notice = signal<typeof notices.whyNot | null>(null);

  /**
   * `leftOut` grows with the attempts: if the first fails because of Ada, the second leaves out
   * Ada, and if that fails because of Ben, the third leaves out both. The selection itself stays
   * as the user made it.
   */
  protected async submit(leftOut: readonly User[] = []): Promise<void> {
    const [users, groups] = [this.selectedUsers(), this.selectedGroups()];
    // Guards against a second press while a request is running and against an empty selection.
    if (this.isSending() || !(users.length || groups.length)) return;
    this.isSending.set(true);
    this.members.setChat(this.chat());
    const isSent = await firstValueFrom(
      this.members.createInvitations(users, groups, this.invitationMessage(), leftOut),
    );
    // Has to be reset before the retry below, which would otherwise stop at its own guard.
    this.isSending.set(false);
    if (!isSent) {
      const inTheWay = peopleWithoutKey(this.members.invitationError);
      // No names in the error means that leaving people out would not help, so the failure is
      // explained instead.
      if (!inTheWay.length) return this.explainFailure(users, groups.length > 0);
      // If the user declines, the attempt ends without a banner and the dialog stays open with its
      // selection.
      return (await this.offerOthers(inTheWay)) ? this.submit([...leftOut, ...inTheWay]) : undefined;
    }
    this.showBanner('success', `${TEXTS}.successMessage`);
    // The user may have left during the request. The banner is still of use then, but emitting
    // from a destroyed component throws.
    if (!this.destroyRef.destroyed) this.closed.emit();
  }

  private offerOthers(withoutKey: readonly User[]): Promise<boolean> {
    return this.dialogs.confirm({
      title: `${TEXTS}.KGErrorModal.title`,
      message: `${TEXTS}.KGErrorModal.people`,
      parameters: { names: withoutKey.map(({ name }) => name).join(', ') },
      confirm: `${TEXTS}.KGErrorModal.others`,
    });
  }

  /**
   * The order matters: the first explanation that fits ends the method, and the general text comes
   * last. `invitationError` is null if the user cancelled, so the checks that need an error skip
   * that case.
   */
  private async explainFailure(users: readonly User[], hasGroups: boolean): Promise<void> {
    const error = this.members.invitationError;
    if (error?.shortMessage === NOBODY_NEW) return this.showBanner('error', `${TEXTS}.nobodyNew`);
    // A true answer from this service or the next one means that the failure has been dealt with,
    // and nothing more is shown.
    if (error !== null && (await this.departed.explain(error, users))) return;
    if (error !== null && this.refusedSignature.explain(error)) return;
    const failed = `${TEXTS}.errorMessage`;
    // Without an error, the user cancelled the warning about keys.
    const isAboutKeys = error === null || isKeysMissing(error);
    // The user's own missing key is looked at first, before the groups or the other people are
    // named as the cause. Once the dialog is destroyed its notices cannot appear, so those cases
    // fall through to the banner at the end.
    if (isAboutKeys && (await this.lacksOwnKey()))
      this.showBanner('error', `${TEXTS}.errorMessage.encryptedChat`);
    else if (isAboutKeys && hasGroups && !this.destroyRef.destroyed) this.notice.set(notices.groupLacksKeys);
    else if (error !== null && isAboutKeys && !this.destroyRef.destroyed) this.notice.set(notices.whyNot);
    else this.showBanner('error', error?.textOr(failed) ?? failed);
  }

  /** `accessKey` would not tell: it is only set once the channel has been opened. */
  private async lacksOwnKey(): Promise<boolean> {
    // An unencrypted or device-encrypted channel needs no such key. Otherwise a key that is
    // absent, or that fails to decrypt, counts as lacking; the rejection is turned into null so
    // that it does not break off the explanation.
    const { encrypted, isDeviceEncrypted, key } = this.chat();
    if (!encrypted || isDeviceEncrypted) return false;
    return !key || !(await this.encryption.decryptSecret(key).catch(() => null));
  }

  private showBanner(type: Feedback['type'], key: string): void {
    this.feedback.setFeedback({ type, text: this.translate.instant(key), milliseconds: 3000 });
  }
}
