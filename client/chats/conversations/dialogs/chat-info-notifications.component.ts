/*
 * Offers durations as radio buttons and sends the chosen one to the chat actions service.
 * `duration` holds the choice in seconds, and zero means no mute: `submit` then enables
 * notifications instead of disabling them. Whether the chat is muted now decides the introductory
 * sentence, the choices on offer and the button's text. While saving, the dialog cannot be closed,
 * and it closes itself on success.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  output,
  signal,
  DestroyRef,
} from '@angular/core';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { RadioButtonComponent } from '@kit/controls/radio-button.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { firstValueFrom } from 'rxjs';

const TEXTS = 'dashboard.chats.sidebar.chatInfo.notifications';
/**
 * In seconds, so eight hours come to 28800.
 */
const HOUR = 3600;
/**
 * In milliseconds, to compare with `Date.now()`. The longest choice, 2 ** 31 - 1 seconds, is about
 * 68 years and so lies far beyond this limit even years after it was set, while one week stays far
 * below it.
 */
const YEARS_MS = 10 * 365 * 24 * HOUR * 1000;

/** In seconds; 0 switches the notifications on again. */
const durations = [
  { seconds: 0, text: `${TEXTS}.activate` },
  { seconds: 8 * HOUR, text: `${TEXTS}.deactivateEightHour` },
  { seconds: 7 * 24 * HOUR, text: `${TEXTS}.deactivateOneWeek` },
  { seconds: 2 ** 31 - 1, text: `${TEXTS}.deactivatePermanent` },
];

/** Mutes a chat for a while or for good, or switches its notifications on again. */
@Component({
  selector: 'app-chat-info-notifications',
  imports: [DIALOG_PARTS, FormatDatePipe, RadioButtonComponent],
  template: `
    <app-modal [width]="500" [allowClose]="!isSaving()" (close)="closed.emit()">
      <app-modal-head>{{ 'dashboard.chats.sidebar.chatInfo.notifications.head' | translate }}</app-modal-head>
      <app-modal-content>
        <fieldset>
          <legend>
            @if (chat().isMuted) {
              {{
                'dashboard.chats.sidebar.chatInfo.notifications.' + (isForGood() ? 'muted' : 'mutedUntil')
                  | translate: { chat: chat().name, until: chat().muted! | formatDate: 'L HH:mm' }
              }}
            } @else {
              {{ sentence()[0] | translate
              }}<bdi
                ><b>{{ chat().name }}</b></bdi
              >{{ sentence()[1] | translate }}
            }
          </legend>
          @for (choice of choices(); track choice.seconds) {
            <app-radio-button
              name="duration"
              [text]="choice.text"
              [value]="choice.seconds"
              [model]="duration()"
              (changeValue)="duration.set($event)"
            />
          }
        </fieldset>
      </app-modal-content>
      <app-modal-footer>
        <app-button
          [text]="
            'dashboard.chats.sidebar.chatInfo.notifications.' +
            (chat().isMuted && !duration() ? 'switchOn' : 'save')
          "
          buttonType="containedButton"
          [disabled]="!duration() && !chat().isMuted"
          [loading]="isSaving()"
          (clicked)="submit()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    fieldset {
      white-space: normal;
    }

    legend {
      margin-block-end: var(--space-2);
      padding: 0;
    }

    app-radio-button {
      color: var(--text);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatInfoNotificationsComponent {
  readonly chat = input.required<Chat>();
  readonly closed = output<void>();
  private readonly chatActions = inject(ChatActionsService);
  private readonly lifetime = inject(DestroyRef);

  /**
   * For a muted chat, 0 preselects switching on again. For one that is not muted, no radio button
   * has this value, and the save button stays disabled until a choice is made.
   */
  protected readonly duration = signal(0);
  protected readonly isSaving = signal(false);
  /**
   * Leaves out switching on for a chat that is not muted; this relies on that entry being the
   * first of `durations`.
   */
  protected readonly choices = computed(() => (this.chat().isMuted ? durations : durations.slice(1)));
  /** The longest time there is stands for no end. */
  protected readonly isForGood = computed(() => Number(this.chat().muted) - Date.now() > YEARS_MS);
  /** The words before and after the chat's name. */
  protected readonly sentence = computed(() => {
    // The kind becomes part of the translation key, so both words must match the keys as spelled.
    const kind = this.chat().type === ChatTypeEnum.Channel ? 'Channel' : 'Conversation';
    return [`${TEXTS}.description${kind}.1`, `${TEXTS}.description${kind}.2`];
  });

  protected async submit(): Promise<void> {
    // Keeps a second click from sending the request twice.
    if (this.isSaving()) return;
    this.isSaving.set(true);
    const result = await firstValueFrom(
      this.duration()
        ? this.chatActions.disableNotifications(this.chat(), this.duration())
        : this.chatActions.enableNotifications(this.chat()),
    );
    // Reset before the result is looked at, so after a failure the dialog can be closed or the
    // choice sent again.
    this.isSaving.set(false);
    // Anything but true leaves the dialog open. The lifetime is checked because emitting an output
    // of a destroyed component throws an error.
    if (result === true && !this.lifetime.destroyed) this.closed.emit();
  }
}
