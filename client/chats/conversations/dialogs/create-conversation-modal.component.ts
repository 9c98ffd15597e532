/*
 * Collects people in a picker and turns the selection into a conversation. `selectedItems` is
 * bound both ways to the picker, and `createConversation` sends it to the chat actions service.
 * Early typing runs alongside: it is collected before the request, assigned once the conversation
 * exists and cancelled if none comes. The picker's wish for a channel is merely passed on to the
 * parent.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, output, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import type { User } from '@core/models/people/user';
import { ButtonComponent } from '@kit/button/button.component';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { TranslatePipe } from '@ngx-translate/core';
import { chatLink } from '@messaging/chats/chat-title';
import { UserPickerComponent } from '@widgets/user-picker/user-picker.component';
import { finalize } from 'rxjs';
import { EarlyTypingService } from '../../composer/early-typing.service';

/**
 * Passed to the picker as its limit; it is not checked again on creating.
 */
const MOST_OTHERS = 9;

/** Picks the people of a new conversation, creates it and leads there. */
@Component({
  selector: 'app-create-conversation-modal',
  imports: [ButtonComponent, TranslatePipe, UserPickerComponent],
  template: `
    <h1>{{ 'dashboard.chats.chatList.createConversationModal.title' | translate }}</h1>
    <app-user-picker
      userPickerEndpoints="create-conversation"
      searchFilter="new_conversation"
      [overallContacts]="true"
      [userLimit]="limit"
      [(selectedUsers)]="selectedItems"
      (openCreateChannelModal)="openCreateChannelModal.emit()"
    />
    <footer>
      <app-button
        text="dashboard.chats.chatList.createConversationModal.create"
        buttonType="containedButton"
        [disabled]="!selectedItems().length"
        [loading]="isCreating()"
        (clicked)="createConversation()"
      />
    </footer>
  `,
  styleUrl: './chat-dialog.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[attr.inert]': "isCreating() ? '' : null" },
})
export class CreateConversationModalComponent {
  readonly onClose = output<void>();
  readonly openCreateChannelModal = output<void>();
  private readonly chatActions = inject(ChatActionsService);
  private readonly router = inject(Router);
  private readonly earlyTyping = inject(EarlyTypingService);
  private readonly destroyRef = inject(DestroyRef);

  protected readonly limit = MOST_OTHERS;
  protected readonly selectedItems = signal<User[]>([]);
  /**
   * Besides the button's spinner, this makes the whole dialog inert, so the selection cannot
   * change during the request.
   */
  protected readonly isCreating = signal(false);

  protected createConversation(): void {
    // Holds the same conditions as the button, for calls that come some other way.
    if (!this.selectedItems().length || this.isCreating()) return;
    this.isCreating.set(true);
    this.earlyTyping.collect();
    // `finalize` runs on completion, on an error and when the dialog is destroyed early. It
    // cancels the typing unless a chat has been assigned by then.
    this.chatActions
      .createConversation(this.selectedItems())
      .pipe(
        takeUntilDestroyed(this.destroyRef),
        finalize(() => this.earlyTyping.chat() ?? this.earlyTyping.cancel()),
      )
      .subscribe((conversation) => {
        this.isCreating.set(false);
        // The dialog stays open with its selection, ready for another try.
        if (!conversation) return;
        // Must come before closing: if closing destroys the dialog, `finalize` runs at once and
        // would cancel typing that has no chat yet.
        this.earlyTyping.assign(conversation);
        this.onClose.emit();
        void this.router.navigate(chatLink(conversation));
      });
  }
}
