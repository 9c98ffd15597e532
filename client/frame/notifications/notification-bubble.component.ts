import { ChangeDetectionStrategy, Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { displayText } from '@base/text/display-text';
import { ChannelInvite } from '@core/models/chats/chat';
import type { ServerNotification } from '@core/models/server/server-notification';
import { MidnightService } from '@core/services/midnight.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { NotificationActionsService } from '@messaging/notifications/notification-actions.service';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { InviteSignatureComponent } from './invite-signature.component';
import { calendarDate, type CardButton, cardOf, type Translate } from './notification-cards';

const MAX_INVITE_TEXT_LENGTH = 2000;

/** One notification as a card. */
@Component({
  selector: 'app-notification-bubble',
  imports: [ButtonComponent, IconButtonComponent, InviteSignatureComponent, TranslatePipe],
  templateUrl: './notification-bubble.component.html',
  styleUrl: './notification-bubble.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class NotificationBubbleComponent {
  readonly notification = input.required<ServerNotification>();
  private readonly actions = inject(NotificationActionsService);
  private readonly translate = inject(TranslateService);
  private readonly language = toSignal(inject(TolvarinService).userLanguage$);
  private readonly today = inject(MidnightService).today;

  protected readonly deletion: CardButton = {
    label: 'dashboard.chats.sidebar.chatNotifications.delete',
    run: (actions, notification) => actions.delete(notification),
  };
  /** The label of the button whose request is running. */
  protected readonly running = signal<string | null>(null);
  protected readonly card = computed(() => {
    this.language();
    this.today();
    const t: Translate = (key, parameters) => this.translate.instant(key, parameters) as string;
    return { ...cardOf(this.notification(), t), date: calendarDate(this.notification().created, t) };
  });
  protected readonly invite = computed(() => {
    const content: unknown = this.notification().content;
    return content instanceof ChannelInvite ? content : null;
  });
  protected readonly inviteText = computed(() =>
    displayText(this.invite()?.text ?? '', MAX_INVITE_TEXT_LENGTH),
  );

  protected async press({ label, run }: CardButton): Promise<void> {
    if (this.running()) return;
    this.running.set(label);
    await run(this.actions, this.notification()).finally(() => this.running.set(null));
  }
}
