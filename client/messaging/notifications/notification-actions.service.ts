import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import type { EventInviteStatus } from '@api/calendar/event-response.service';
import { EventsService } from '@api/calendar/events.service';
import { ChannelsService } from '@api/channels/channels.service';
import { localTimesOf } from '@base/event-days';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { CalendarEvent } from '@core/models/calendar/calendar-event';
import { ChannelInvite, Chat } from '@core/models/chats/chat';
import { User } from '@core/models/people/user';
import type { ServerNotification } from '@core/models/server/server-notification';
import { Survey } from '@core/models/surveys/survey';
import { ApiError } from '@core/request/api-error';
import { KeyHandlerService } from '@crypto/chat-keys/key-handler.service';
import { EncryptionService } from '@crypto/encryption.service';
import { firstValueFrom } from 'rxjs';
import { ChatMessagesSidebarService, ChatSidebarType } from '../chats/chat-messages-sidebar.service';
import { ChatActionsService } from '../chats/chat-actions.service';
import { ChatService } from '../chats/chat.service';
import { EventAnswersService } from './event-answers.service';
import { NotificationCenterService } from './notification-center.service';

const SECONDS_OF_A_DAY = 86_400;

/** What the user can do with a notification. It goes once the answer has succeeded; a failure is shown. */
@Injectable({ providedIn: 'root' })
export class NotificationActionsService {
  private readonly center = inject(NotificationCenterService);
  private readonly router = inject(Router);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly channels = inject(ChannelsService);
  private readonly events = inject(EventsService);
  private readonly eventAnswers = inject(EventAnswersService);
  private readonly encryption = inject(EncryptionService);
  private readonly keys = inject(KeyHandlerService);
  private readonly chats = inject(ChatService);
  private readonly chatActions = inject(ChatActionsService);
  private readonly chatSidebar = inject(ChatMessagesSidebarService);

  async acceptInvite({ id, content }: ServerNotification): Promise<void> {
    if (!(content instanceof ChannelInvite)) return;
    const answer = await firstValueFrom(this.channels.acceptInvite(content.id));
    await Promise.all([this.settle(id, answer), answer === true && this.openChannel(content.channel.id)]);
  }

  async declineInvite({ id, content }: ServerNotification): Promise<void> {
    if (!(content instanceof ChannelInvite)) return;
    await this.settle(id, await firstValueFrom(this.channels.declineInvite(content.id)));
  }

  async respondToEvent({ id, content }: ServerNotification, status: EventInviteStatus): Promise<void> {
    if (!(content instanceof CalendarEvent)) return;
    const answer = await this.eventAnswers.respond(content, status);
    if (answer !== false) await this.settle(id, answer);
  }

  /** Hands the member every chat key that they lack; the request stays until all have arrived. */
  async sendKeys({ id, content }: ServerNotification): Promise<void> {
    if (!(content instanceof User)) return;
    const missing = await this.keys.getMissingKeys(content.id);
    if (missing instanceof ApiError) return this.settle(id, false);
    // A window whose user has made new keys elsewhere has nothing to hand over until it has them, too.
    if (!missing.channels.length && !missing.conversations.length && (await this.encryption.isReplaced()))
      return void this.router.navigateByUrl('/start/set-private-key');
    await this.settle(id, await this.keys.sendMissingKeys(missing));
  }

  async delete({ id }: ServerNotification): Promise<void> {
    if (!(await this.center.remove(id))) this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
  }

  async showMembershipRequests({ content }: ServerNotification): Promise<void> {
    if (!(content instanceof Chat)) return;
    await this.router.navigate(['/chats/messages', content.type, content.id]);
    this.chatSidebar.setSidebar(ChatSidebarType.ChatMembersRequested);
  }

  async showEvent({ content }: ServerNotification): Promise<void> {
    if (!(content instanceof CalendarEvent)) return;
    // The calendar shows the channels of one organisation.
    const companyId = content.channelInvites.at(0)?.companyId;
    if (companyId) this.chats.setActiveCompany(companyId);
    const view = Math.abs(content.end - content.start) > SECONDS_OF_A_DAY ? 'monthly' : 'daily';
    await this.router.navigate(['/calendar', view, localTimesOf(content).start.format('YYYY-M-D')]);
    // Not before: the day that was open may have another date of the same series.
    this.events.soughtId.set(content.id);
  }

  async showPoll({ content }: ServerNotification): Promise<void> {
    if (content instanceof Survey) await this.openSurvey(content, { surveyDetailId: content.id });
  }

  async showPollAnswers({ content }: ServerNotification): Promise<void> {
    if (content instanceof Survey) await this.openSurvey(content, { surveyResultsId: content.details.id });
  }

  async showSurveys({ content }: ServerNotification): Promise<void> {
    if (content instanceof Chat && content.companyId) this.chats.setActiveCompany(content.companyId);
    await this.router.navigate(['/surveys']);
  }

  async showCompanies(): Promise<void> {
    await this.router.navigate(['/client-settings/companies']);
  }

  private async settle(id: number, answer: boolean | ApiError): Promise<void> {
    if (answer instanceof ApiError) return this.messages.showToastFailure(answer);
    if (!answer) return this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
    // The server may have taken it away with the answer; its list tells.
    if (!(await this.center.remove(id))) await this.center.loadNext(0);
  }

  private async openChannel(id: number): Promise<void> {
    const channel = await firstValueFrom(this.channels.infos(id));
    if (!(channel instanceof Chat)) return;
    this.chatActions.addChannel(channel);
    await this.router.navigate(['/chats/messages', channel.type, channel.id]);
  }

  private async openSurvey({ details }: Survey, queryParams: object): Promise<void> {
    if (details.companyId !== null) this.chats.setActiveCompany(details.companyId);
    await this.router.navigate(['/surveys'], { queryParams });
  }
}
