/*
 * Shows a channel's disclaimer in a dialog, as a text field for those who may manage the channel
 * and as plain text otherwise. Saving fetches the channel's present state, lays the user's edit
 * over it and sends only the change that results. Then the user's own acceptance is recorded if
 * there is none, the local chat is updated and the dialog closes. If fetching or editing fails,
 * the dialog stays open with an error.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  type ElementRef,
  afterNextRender,
  viewChild,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { Chat, ChatMembership } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { injectSharedEdits } from '@kit/modal/shared-edits';
import { AlertComponent } from '@kit/panels/alert.component';
import { DisplayTextPipe } from '@kit/text/display-text.pipe';
import { ChatService } from '@messaging/chats/chat.service';
import { firstValueFrom } from 'rxjs';

const TEXTS = 'dashboard.chatPage.chatMessages.editDisclaimerModal';

/** A channel's terms: managers edit them, everybody else reads them. */
@Component({
  selector: 'app-channel-terms-modal',
  imports: [AlertComponent, DIALOG_PARTS, DisplayTextPipe, FormRedirectionGuardComponent],
  template: `
    @if (chat().membership.mayManage) {
      <app-form-redirection-guard [visible]="true" [disableAutomaticClosing]="true">
        <app-modal [width]="500" (close)="closed.emit()">
          <app-modal-head>{{
            'dashboard.chatPage.chatMessages.editDisclaimerModal.head' | translate
          }}</app-modal-head>
          <app-modal-content>
            @let label = 'dashboard.chatPage.chatMessages.editDisclaimerModal.label' | translate;
            <textarea
              #field
              class="text-area"
              rows="6"
              [placeholder]="label"
              [attr.aria-label]="label"
              [readOnly]="isSaving()"
              [value]="channelDisclaimer()"
              (input)="channelDisclaimer.set(field.value)"
            ></textarea>
            <p class="hint">
              {{
                'dashboard.chats.chatList.createChannelModal.createChannel.disclaimerDescription' | translate
              }}
            </p>
            @if (error(); as error) {
              <app-alert type="danger">{{ error | translate }}</app-alert>
            }
          </app-modal-content>
          <app-modal-footer>
            <app-button
              text="dashboard.chatPage.chatMessages.editDisclaimerModal.okBtn"
              buttonType="containedButton"
              [disabled]="channelDisclaimer() === chat().disclaimer"
              [loading]="isSaving()"
              (clicked)="saveChannelDisclaimer()"
            />
          </app-modal-footer>
        </app-modal>
      </app-form-redirection-guard>
    } @else {
      <app-modal [width]="400" (close)="closed.emit()">
        <app-modal-head>{{
          'dashboard.chatPage.chatMessages.disclaimerModal.title' | translate
        }}</app-modal-head>
        <app-modal-content
          ><p class="terms" dir="auto">{{ chat().disclaimer | displayText }}</p></app-modal-content
        >
        <app-modal-footer>
          <app-button
            text="globalError.action.Close"
            buttonType="containedButton"
            (clicked)="closed.emit()"
          />
        </app-modal-footer>
      </app-modal>
    }
  `,
  styles: `
    .hint {
      margin-block: var(--space-2);
      font: var(--type-note);
      white-space: normal;
    }

    .terms {
      overflow-wrap: anywhere;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChannelTermsModalComponent {
  readonly chat = input.required<Chat>();
  readonly closed = output<void>();
  private readonly channels = inject(ChannelsService);
  private readonly chats = inject(ChatService);
  private readonly session = inject(TolvarinService);
  private readonly lifetime = inject(DestroyRef);

  /**
   * Holds what is typed, and starts over from the disclaimer when the input receives another chat.
   */
  protected readonly channelDisclaimer = linkedSignal(() => this.chat().disclaimer);
  protected readonly isSaving = signal(false);
  /**
   * A translation key, not a finished text; the template translates it.
   */
  protected readonly error = signal('');
  private readonly edits = injectSharedEdits<Pick<Chat, 'disclaimer'>>({ disclaimer: `${TEXTS}.label` });
  /**
   * Undefined for readers, since the text field exists only in the managers' branch of the
   * template.
   */
  private readonly field = viewChild<ElementRef<HTMLElement>>('field');

  constructor() {
    // The view query has no result before the first render, so the constructor itself could not
    // set the focus.
    afterNextRender(() => this.field()?.nativeElement.focus());
  }

  protected async saveChannelDisclaimer(): Promise<void> {
    // A second call during a running save would send the edit again.
    if (this.isSaving()) return;
    // Read once, so that every later step concerns the same channel even if the input changes
    // during a request.
    const chat = this.chat();
    const disclaimer = this.channelDisclaimer().trim();
    // The button compares the untrimmed text, so one added space enables it: "Be kind " is trimmed
    // to "Be kind", equals the old terms and closes the dialog without a request.
    if (disclaimer === chat.disclaimer) return this.closed.emit();
    this.isSaving.set(true);
    this.error.set('');
    const saved = await this.save(chat, disclaimer);
    // save yields undefined after a refusal or when no edits came out of the comparison. The
    // dialog then stays open for another attempt.
    if (!(saved instanceof Chat)) return this.isSaving.set(false);
    // An earlier acceptance is kept and spares the request. If recording a new one fails, this is
    // null and the saved terms are still taken over.
    const disclaimerAcceptedAt =
      saved.membership.disclaimerAcceptedAt || (await this.acceptOwnTerms(chat.id));
    // Only the disclaimer and the acceptance time are changed. The membership is rebuilt as a
    // ChatMembership, because a plain object spread would lose the class's prototype.
    this.chats.changeChat(chat, ({ membership }) => ({
      disclaimer: saved.disclaimer,
      membership: Object.assign(new ChatMembership(), membership, { disclaimerAcceptedAt }),
    }));
    // The dialog may have been destroyed during the requests, and Angular throws when a destroyed
    // output emits.
    if (!this.lifetime.destroyed) this.closed.emit();
  }

  /** Yields the channel as it is then. */
  private async save(chat: Chat, disclaimer: string): Promise<Chat | undefined> {
    const latest = await firstValueFrom(this.channels.infos(chat.id));
    // Null has its own message, apart from a failed request. The void makes the result undefined,
    // which tells the caller to stop.
    if (latest === null) return void this.error.set('sharedEdits.gone');
    if (latest instanceof ApiError) return this.showRefusal(latest);
    const { disclaimer: opened } = chat;
    // Three versions tell the user's edit from one made elsewhere: with opened "A", latest "C" and
    // wanted "B", both sides have changed the terms.
    const edits = await this.edits.layOver({
      opened: { disclaimer: opened },
      latest: { disclaimer: latest.disclaimer },
      wanted: { disclaimer },
    });
    if (!edits) return undefined;
    // Nothing is left to send. Returning the latest channel counts as success, so the caller still
    // brings the local chat up to date.
    if (edits.changes.disclaimer === undefined) return latest;
    // A chat without a company id relies on the session having a company at this point.
    const companyId = chat.companyId ?? this.session.company!.id;
    const saved = await firstValueFrom(this.channels.edit(chat.id, companyId, edits.changes));
    return saved instanceof ApiError ? this.showRefusal(saved) : saved;
  }

  /**
   * Returns undefined so that save can pass it straight on. The server's message goes to the
   * console only; the user gets a general text.
   */
  private showRefusal({ message }: ApiError): undefined {
    console.error('[ERROR] ChannelTermsModalComponent.save failed', message);
    this.error.set(`${TEXTS}.failed`);
  }

  /** Whoever wrote the terms is not asked to accept them. Yields the time of the acceptance. */
  private async acceptOwnTerms(channelId: number): Promise<number | null> {
    const result = await firstValueFrom(this.channels.acceptDisclaimer(channelId));
    // The answer carries no time, so the local clock supplies it, in whole seconds: 5999
    // milliseconds become 5.
    if (result === true) return Math.floor(Date.now() / 1000);
    console.error(`[ERROR] ChannelTermsModalComponent.acceptOwnTerms channel ${channelId}`, result.message);
    return null;
  }
}
