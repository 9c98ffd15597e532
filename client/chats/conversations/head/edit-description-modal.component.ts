/*
 * Edits a channel's description while taking account of changes made elsewhere in the meantime.
 * Saving first fetches the channel's latest state and lays the user's text over it; a request is
 * sent only if a change remains after that. changeDescription sorts the three outcomes of save: an
 * error is explained, null leaves the form open, and a string goes into the local chat before
 * closed is emitted. While a save runs, isSaving turns further clicks away.
 */
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  type ElementRef,
  inject,
  input,
  type OnInit,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { ChannelsService } from '@api/channels/channels.service';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { injectSharedEdits } from '@kit/modal/shared-edits';
import { ChatService } from '@messaging/chats/chat.service';
import { firstValueFrom } from 'rxjs';

/** Refusals that have a text of their own. */
const refusals = ['channel_is_group_based', 'invalid_value', 'missing_values', 'no_permission'];

/**
 * The guard's visible is fixed to true, since the dialog does not hide itself: it emits closed and
 * leaves its removal to the host.
 */
@Component({
  selector: 'app-edit-description-modal',
  imports: [DIALOG_PARTS, FormRedirectionGuardComponent, FormsModule],
  template: `
    <app-form-redirection-guard [visible]="true" [disableAutomaticClosing]="true">
      <app-modal [width]="400" (close)="closed.emit()">
        <app-modal-head>{{ 'dashboard.chats.chatHead.editDescription.title' | translate }}</app-modal-head>
        <app-modal-content>
          <textarea
            #field
            class="text-area"
            rows="3"
            [attr.aria-label]="'dashboard.chats.chatHead.editDescription.title' | translate"
            [(ngModel)]="chatDescription"
          ></textarea>
        </app-modal-content>
        <app-modal-footer>
          <app-button
            text="dashboard.chats.chatHead.editDescription.save"
            buttonType="containedButton"
            [loading]="isSaving()"
            (clicked)="changeDescription()"
          />
        </app-modal-footer>
      </app-modal>
    </app-form-redirection-guard>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EditDescriptionModalComponent implements OnInit {
  readonly chat = input.required<Chat>();
  readonly closed = output<void>();
  private readonly channels = inject(ChannelsService);
  private readonly chats = inject(ChatService);
  private readonly dialogs = inject(GlobalDialogMessageService);

  /**
   * Empty until ngOnInit, because a required input cannot be read during construction.
   */
  protected readonly chatDescription = signal('');
  protected readonly isSaving = signal(false);
  /**
   * The key has to match the field in the records given to layOver; the value is the translation
   * key of its label.
   */
  private readonly edits = injectSharedEdits<{ description: string }>({
    description: 'dashboard.chats.chatHead.editDescription.title',
  });
  private readonly field = viewChild.required<ElementRef<HTMLElement>>('field');

  constructor() {
    // The textarea does not exist during construction, and reading the required query there would
    // throw.
    afterNextRender(() => this.field().nativeElement.focus());
  }

  ngOnInit(): void {
    this.chatDescription.set(this.chat().description);
  }

  protected async changeDescription(): Promise<void> {
    if (this.isSaving()) return;
    this.isSaving.set(true);
    // The text is taken once; what is typed during the save is not part of it.
    const description = await this.save(this.chatDescription());
    // Comes before the outcomes are told apart, so the button works again after an error or a
    // return to the form.
    this.isSaving.set(false);
    if (description instanceof ApiError) return this.tellWhyNotSaved(description);
    if (description === null) return;
    // Takes what save yielded, which is not necessarily the text in the form.
    this.chats.changeChat(this.chat(), () => ({ description }));
    this.closed.emit();
  }

  /** Yields what the channel's description is then, or null if the user turns back to the form. */
  private async save(description: string): Promise<string | null | ApiError> {
    const { id, description: opened } = this.chat();
    const latest = await firstValueFrom(this.channels.infos(id));
    if (latest instanceof ApiError) return latest;
    // Three versions are needed to tell the user's change from somebody else's. If the answer has
    // no description, the opened one takes its place, as though nobody had changed it.
    const edits = await this.edits.layOver({
      opened: { description: opened },
      latest: { description: latest?.description ?? opened },
      wanted: { description },
    });
    // Two exits without a request. If the user turned back, edits itself is returned and the form
    // stays. If no change of the description is left, the merged record's text is returned, and
    // the dialog closes with that.
    if (!edits || edits.changes.description === undefined) return edits && edits.record.description;
    const edited = await firstValueFrom(this.channels.editDescription(id, description));
    return edited instanceof ApiError ? edited : description;
  }

  private tellWhyNotSaved(error: ApiError): void {
    const { shortMessage } = error;
    // Only listed codes have a translation, so the rest go to the general toast. For example,
    // "no_permission" leads to the key ending in "error.no_permission"; a new entry in the list
    // needs a text under such a key.
    if (!shortMessage || !refusals.includes(shortMessage)) return this.dialogs.showToastFailure(error);
    void this.dialogs.showNotice(
      DialogMessageKind.error,
      'globalError.title',
      `dashboard.chats.editChannelDescription.error.${shortMessage}`,
    );
  }
}
