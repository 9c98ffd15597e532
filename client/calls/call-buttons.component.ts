import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { InternalCallState } from '@core/models/calls/call-state';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { ActiveCallService } from './engine/active-call.service';
import { CallType } from './engine/call-enums';
import { CallHandlingService } from './engine/call-handling.service';
import { injectMayCall } from './may-call';

/** The video and the voice call button of a chat's head, where a call is possible. In a channel both lead to its conference. */
@Component({
  selector: 'app-call-buttons',
  imports: [IconButtonComponent],
  template: `
    @if (showVoIPButtons()) {
      <app-icon-button
        hoverText="dashboard.chats.chatHead.videoCall"
        balloonPosition="down"
        icon="videocam"
        [disabled]="isCreating()"
        (clicked)="startCall(types.Video)"
      />
      <app-icon-button
        hoverText="dashboard.chats.chatHead.voiceCall"
        balloonPosition="down"
        icon="phone"
        [disabled]="isCreating()"
        (clicked)="startCall(types.Audio)"
      />
    }
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CallButtonsComponent {
  readonly chat = input.required<Chat>();
  private readonly calls = inject(CallHandlingService);
  private readonly session = inject(TolvarinService);
  private readonly developerTools = inject(DeveloperToolsService);
  private readonly router = inject(Router);
  private readonly mayCall = injectMayCall();

  protected readonly types = CallType;
  private readonly callState = toSignal(inject(ActiveCallService).$callState, { requireSync: true });
  /** A call has no window before the server has answered, which may be slow. */
  protected readonly isCreating = computed(() => this.callState() === InternalCallState.Creating);
  /** Set for a conversation with one other person in which the user may call. */
  private readonly conversationId = computed(() => {
    const { id, partner } = this.chat();
    return this.mayCall() && partner ? id : null;
  });
  private readonly callableUsers = linkedSignal<number | null, User[]>({
    source: this.conversationId,
    computation: () => [],
  });
  protected readonly showVoIPButtons = computed(() => {
    const { type, membership } = this.chat();
    if (type !== ChatTypeEnum.Channel) return this.callableUsers().length === 1;
    const isMember = membership.isMember;
    return isMember && this.mayCall() && this.developerTools.isFlagEnabled(DeveloperFlags.Livekit);
  });

  constructor() {
    const reconnection = toSignal(inject(SocketConnectionService).reconnect$);
    effect(() => {
      // Who was listed once is not asked for again. After a failure, each change of the chat is an occasion to.
      this.chat();
      reconnection();
      void this.checkVoIPAvailable(this.conversationId());
    });
  }

  protected startCall(type: CallType): void {
    const { id, type: chatType } = this.chat();
    if (chatType === ChatTypeEnum.Channel) return void this.router.navigate(['/conference', chatType, id]);
    // Whether they want calls at this moment, only the server knows; it is asked with the call.
    void this.calls.startCallForUserOnConversation(this.callableUsers()[0], id, type);
  }

  private async checkVoIPAvailable(conversationId: number | null): Promise<void> {
    if (conversationId === null) return;
    const users = await this.calls.listCallableUsers(conversationId);
    if (conversationId === this.conversationId())
      this.callableUsers.set(users.filter(({ id }) => id !== this.session.userInfo?.id));
  }
}
