/*
 * Creates, edits, deletes and answers calendar events for the page. Editing first fetches the
 * stored record and its invitees, then hands both to a form that is loaded on demand. Deleting and
 * answering go to the server and then have LoadedEventsService fetch the shown days again, so
 * nothing here patches the event list itself. Failures end in an error toast and a reload.
 */
import { inject, Injectable } from '@angular/core';
import type { EventInviteStatus } from '@api/calendar/event-response.service';
import { EventsService } from '@api/calendar/events.service';
import { UsersService } from '@api/users/users.service';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { CalendarEvent, isSeries } from '@core/models/calendar/calendar-event';
import { ApiError } from '@core/request/api-error';
import { injectQuery } from '@core/request/query';
import { injectDialogs } from '@kit/modal/dialogs';
import { EventAnswersService } from '@messaging/notifications/event-answers.service';
import type { Dayjs } from 'dayjs';
import { firstValueFrom, Subject } from 'rxjs';
import { getMembersFromInvites } from '../invitees';
import { LoadedEventsService } from './loaded-events.service';

/**
 * The dynamic import leaves the form out of the initial load; it is fetched when a dialog asks for
 * it.
 */
const loadForm = () => import('../form/event-form.component').then((m) => m.EventFormComponent);

/** What the user can do with events, in whichever view. */
@Injectable()
export class EventActionsService {
  private readonly api = inject(EventsService);
  private readonly answers = inject(EventAnswersService);
  private readonly users = inject(UsersService);
  private readonly loaded = inject(LoadedEventsService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();
  private readonly query = injectQuery();

  /** An entry was clicked; the page shows its detail beside it. */
  readonly picked$ = new Subject<{ event: CalendarEvent; anchor: HTMLElement }>();
  /**
   * Number of the latest wish to open the form, for a new event or a stored one. It only grows, so
   * an edit can tell whether it has been overtaken.
   */
  private newestEdit = 0;

  async create(selectedDate: Dayjs): Promise<void> {
    // Outdates an edit that is still loading, which would otherwise open its form after this one.
    this.newestEdit++;
    await this.dialogs.open(loadForm, { selectedDate });
  }

  /** The form gets the event as it is stored: a series with its first date, and every invitee. */
  async edit({ id }: CalendarEvent): Promise<void> {
    const request = ++this.newestEdit;
    const record = await this.query(this.api.detail(id!));
    if (record instanceof ApiError) return this.fail('dashboard.calendar.failure.open');
    const event = new CalendarEvent().deserialize(record);
    const members = await this.query(getMembersFromInvites(event, this.users));
    if (members instanceof ApiError) return this.fail('dashboard.calendar.failure.open');
    // Two quick clicks give requests 1 and 2. If the answers for 1 arrive last, 1 no longer equals
    // 2 and no form opens for it.
    if (request === this.newestEdit)
      await this.dialogs.open(loadForm, { event: Object.assign(event, { members }) });
  }

  async delete(event: CalendarEvent): Promise<void> {
    const failure = 'dashboard.calendar.failure.delete';
    // Wrapped in a function because for a series the confirmation dialog receives it as its
    // action, while a single event is deleted at once without asking.
    const action = () => firstValueFrom(this.api.delete([event.id!]));
    if (isSeries(event)) {
      await this.dialogs.confirm({
        title: 'dashboard.calendar.deleteSeries.title',
        message: 'dashboard.calendar.deleteSeries.message',
        confirm: 'dashboard.calendar.eventListHeader.delete',
        danger: true,
        action,
        failure,
      });
    } else {
      const answer = await action();
      // Only true counts as success. The return avoids a second reload, since fail() already does
      // one.
      if (answer !== true) return this.fail(answer.textOr(failure));
    }
    this.loaded.load();
  }

  async respond(event: CalendarEvent, status: EventInviteStatus): Promise<void> {
    const answer = await this.answers.respond(event, status);
    if (answer instanceof ApiError) this.fail(answer.textOr('dashboard.calendar.failure.respond'));
    else this.loaded.load();
  }

  /** The event may have been changed or deleted meanwhile, which the reload shows. */
  private fail(text: string): void {
    this.messages.showToastWithHtml(DialogMessageKind.error, text).subscribe();
    this.loaded.load();
  }
}
