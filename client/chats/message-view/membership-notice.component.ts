/*
 * Offers a non-member the way into a channel: a plain join, a request for access to an encrypted
 * channel, or a join with a password. Both public paths go through join, which allows one attempt
 * at a time and gives null when its result no longer matters. A channel that comes back is added
 * to the chats and made the active one by take. Failures show as a brief feedback or, for a
 * refused password, as a text that stays in the dialog.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, linkedSignal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { Router } from '@angular/router';
import { ChannelsService } from '@api/channels/channels.service';
import { ChannelTypeEnum, type Chat, chatKey } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { type Feedback, FeedbackService } from '@core/services/feedback.service';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { ChatService } from '@messaging/chats/chat.service';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';

/** What a non-member sees in place of the composer, and their way in. */
@Component({
  selector: 'app-membership-notice',
  imports: [DIALOG_PARTS, FocusOnInitDirective, FormsModule, LabelInputComponent],
  templateUrl: './membership-notice.component.html',
  styleUrl: './membership-notice.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MembershipNoticeComponent {
  /** A channel without the user. */
  readonly chat = input.required<Chat>();
  private readonly channels = inject(ChannelsService);
  private readonly chats = inject(ChatService);
  private readonly chatActions = inject(ChatActionsService);
  private readonly feedback = inject(FeedbackService);
  private readonly translate = inject(TranslateService);
  private readonly router = inject(Router);

  /**
   * The linked signals below start afresh when this key changes. A new object for the same channel
   * leaves the key equal, so a half-typed password survives it.
   */
  private readonly identity = computed(() => chatKey(this.chat()));
  protected readonly password = linkedSignal({ source: this.identity, computation: () => '' });
  /** The text that says why the password did not open the channel. */
  protected readonly refusal = linkedSignal({ source: this.identity, computation: () => '' });
  protected readonly isJoining = linkedSignal({ source: this.identity, computation: () => false });
  protected readonly needsPassword = computed(() => this.chat().channelType === ChannelTypeEnum.Password);
  /**
   * The notice is for channels without the user, so a joined mark on an encrypted one means that
   * access was asked for but not yet given.
   */
  protected readonly isRequested = computed(
    () => this.chat().isEncryptedChannel() && !!this.chat().membership.joined,
  );
  protected readonly joinText = computed(() => {
    if (!this.chat().isEncryptedChannel()) return 'dashboard.chats.chat.joinChannel';
    return `dashboard.chats.chat.${this.isRequested() ? 'accessRequested' : 'requestAccess'}`;
  });

  /**
   * For an encrypted channel, success means that the request was made, hence the extra message.
   * The channel is taken over in either case.
   */
  protected async joinChannel(): Promise<void> {
    const channel = await this.join();
    if (channel === null) return;
    if (channel instanceof ApiError) return this.tell('error', 'joinFailed');
    if (channel.isEncryptedChannel()) this.tell('success', 'requestAccessMessage');
    this.take(channel);
  }

  protected async joinProtectedChannel(): Promise<void> {
    const password = this.password();
    if (!password) return;
    // The former refusal goes before the new attempt, so an old text does not stand beside a
    // running check.
    this.refusal.set('');
    const channel = await this.join(password);
    if (channel === null) return;
    // Without a status, the password was not checked.
    if (channel instanceof ApiError && !channel.status) return this.tell('error', 'joinFailed');
    // Reached once the password was checked, whether accepted or refused. After an error without a
    // status the typed text is kept for another try.
    this.password.set('');
    if (!(channel instanceof ApiError)) return this.take(channel);
    const isLocked = channel.shortMessage === 'account_locked';
    this.refusal.set(
      isLocked ? 'dashboard.settings.tooManyAttempts' : 'dashboard.chats.chat.wrongPasswordNotice',
    );
  }

  protected cancelModal(): void {
    void this.router.navigateByUrl('/chats');
  }

  /** Null when the user has gone to another channel meanwhile, or pressed twice. */
  private async join(password?: string): Promise<Chat | ApiError | null> {
    // The flag is set before the first await, so a second press already finds it true.
    if (this.isJoining()) return null;
    const chat = this.chat();
    this.isJoining.set(true);
    const channel = await firstValueFrom(this.channels.join(chat.id, password));
    // isJoining was reset when the channel changed and may by now stand for an attempt in the new
    // one, so it must not be cleared here.
    if (!chat.is(this.chat())) return null;
    this.isJoining.set(false);
    return channel;
  }

  private take(channel: Chat): void {
    this.chats.setActiveChat(this.chatActions.addChannel(channel));
  }

  /**
   * Takes the last part of a translation key: 'joinFailed' is looked up as
   * 'dashboard.chats.chat.joinFailed'. The feedback is set for 3 seconds.
   */
  private tell(type: Feedback['type'], text: string): void {
    const message = this.translate.instant(`dashboard.chats.chat.${text}`) as string;
    this.feedback.setFeedback({ type, text: message, milliseconds: 3000 });
  }
}
