import { inject, Injectable } from '@angular/core';
import { EventInviteStatus, EventResponseService } from '@api/calendar/event-response.service';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { type CalendarEvent, isSeries } from '@core/models/calendar/calendar-event';
import { ApiError } from '@core/request/api-error';
import { firstValueFrom } from 'rxjs';

const TEXTS = 'dashboard.calendar.declineSeries';

/** Answers an invitation, from its notice or from the calendar. */
@Injectable({ providedIn: 'root' })
export class EventAnswersService {
  private readonly api = inject(EventResponseService);
  private readonly dialogs = inject(GlobalDialogMessageService);

  /** An answer holds for every date of a series. False if the user, asked about that, keeps them. */
  async respond(event: CalendarEvent, status: EventInviteStatus): Promise<boolean | ApiError> {
    const endsSeries = status === EventInviteStatus.Declined && isSeries(event);
    if (endsSeries && !(await this.dialogs.askToContinue(`${TEXTS}.title`, `${TEXTS}.message`))) return false;
    const answer: unknown = await firstValueFrom(this.api.respond(status, event));
    return answer instanceof ApiError ? answer : true;
  }
}
