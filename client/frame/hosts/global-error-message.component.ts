/*
 * Renders the message that the service last emitted and hands the user's reaction back to it. Each
 * emission clears the screen and both timers; a message then appears after the pause and, if it
 * has a duration, answers itself with Other when that is over. Footer, Escape and switch are all
 * derived from the message's map of actions.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { type DialogMessage, ErrorMessageReaction } from '@core/dialogs/dialog-message';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { ButtonEnum } from '@kit/button/button-styles';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';

/** Between two messages, so that the second is noticed as a new one. */
const PAUSE_MS = 200;
/**
 * Stands for a message without a time limit, also when it names no duration.
 */
const NEVER = -1;

const { ContainedButton, TextButton } = ButtonEnum;
const { Cancel, Continue, Decline, Delete, Destruct, Ok, Other, Retry, Toggle } = ErrorMessageReaction;

/** In the order of the footer. */
const buttons: readonly { reaction: ErrorMessageReaction; look: ButtonEnum; isFinal?: boolean }[] = [
  { reaction: Other, look: TextButton },
  { reaction: Cancel, look: TextButton },
  { reaction: Delete, look: ContainedButton, isFinal: true },
  { reaction: Destruct, look: ContainedButton, isFinal: true },
  { reaction: Decline, look: TextButton },
  { reaction: Retry, look: TextButton },
  { reaction: Ok, look: ContainedButton },
  { reaction: Continue, look: ContainedButton },
];

/** Shows the dialogs and toasts that any part of the client asks for, one at a time. */
@Component({
  selector: 'app-global-error-message',
  imports: [DIALOG_PARTS, ToggleComponent],
  templateUrl: './global-error-message.component.html',
  styleUrl: './global-error-message.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class GlobalErrorMessageComponent {
  private readonly service = inject(GlobalDialogMessageService);

  protected readonly dialogMessageToDisplay = signal<DialogMessage | undefined>(undefined);
  protected readonly toggleValue = signal(true);
  protected readonly toggleButton = computed(() => this.dialogMessageToDisplay()?.actions.get(Toggle));
  protected readonly footer = computed(() => {
    const actions = this.dialogMessageToDisplay()?.actions;
    // Walks the fixed list, not the map, so actions given as Ok, Toggle, Cancel yield Cancel, Ok.
    // Toggle is not in the list, and an empty label drops its button.
    return buttons.flatMap((button) => {
      const label = actions?.get(button.reaction);
      return label ? [{ ...button, label }] : [];
    });
  });
  /** Escape cancels, or closes what leaves no choice; other questions wait for their button. */
  protected readonly escape = computed(() => {
    const reactions = this.footer().map(({ reaction }) => reaction);
    return reactions.length === 1 ? reactions[0] : reactions.find((reaction) => reaction === Cancel);
  });
  private hovering = false;
  private displayTimer?: ReturnType<typeof setTimeout>;
  private closeTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    this.service.$dialogMessageToDisplay.pipe(takeUntilDestroyed()).subscribe((message) => {
      this.dialogMessageToDisplay.set(undefined);
      // A toast removed under the pointer may send no pointerleave, and a stale true would keep
      // the next one open.
      this.hovering = false;
      clearTimeout(this.closeTimer);
      // Otherwise a message still in its pause could appear after the service has replaced or
      // withdrawn it.
      clearTimeout(this.displayTimer);
      if (message) this.displayTimer = setTimeout(() => this.display(message), PAUSE_MS);
    });
  }

  protected react(reaction: ErrorMessageReaction): void {
    // Does not hide the message itself; that happens when the service emits next.
    this.service.react(reaction);
  }

  protected toggle(): void {
    this.toggleValue.update((value) => !value);
    this.service.setToggleValue(this.toggleValue());
  }

  protected onHover(hovering: boolean): void {
    this.hovering = hovering;
    if (!hovering) this.startClosing();
  }

  private display(message: DialogMessage): void {
    this.dialogMessageToDisplay.set(message);
    this.toggleValue.set(true);
    // The service gets the reset too, or the choice made in an earlier dialog would count for this
    // one.
    this.service.setToggleValue(true);
    this.startClosing();
  }

  private startClosing(): void {
    // Leaves one timer at most, however often the pointer enters and leaves.
    clearTimeout(this.closeTimer);
    const duration = this.dialogMessageToDisplay()?.dispDuration ?? NEVER;
    if (duration !== NEVER) this.closeTimer = setTimeout(() => this.autoClose(), duration);
  }

  private autoClose(): void {
    // Under the pointer the timer lapses without a successor, until onHover(false) starts a new
    // one.
    if (!this.hovering) this.react(Other);
  }
}
