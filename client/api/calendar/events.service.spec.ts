/*
 * Checks the calendar services in two ways. The `testCalls` tables pair a method call with the
 * path and the form fields it should send; the `describe` block then feeds prepared answers or
 * store contents to `EventsService` and looks at the results. The expectations rest on the
 * harness's session, which has company 3, user 1 and device 'device-1'.
 */
import { CalendarEvent, CalendarEventType } from '@core/models/calendar/calendar-event';
import { Chat } from '@core/models/chats/chat';
import { Company } from '@core/models/company/company';
import { Permissions } from '@core/models/company/permissions';
import { ApiError } from '@core/request/api-error';
import { provideAppStore } from '@core/store/app-state';
import { ChannelAction, ChannelActionType } from '@core/store/chats';
import { CompanyAction, CompanyActionType, SetActiveCompanyAction } from '@core/store/companies';
import { Store } from '@ngrx/store';
import { firstValueFrom } from 'rxjs';
import { EventInviteStatus, EventResponseService } from './event-response.service';
import { EventsService } from './events.service';
import { ApiHarness, testCalls } from '../testing/api-harness';

/**
 * Starts from a real `CalendarEvent`, so fields that a test does not name keep the defaults of the
 * class.
 */
const event = (values: Partial<CalendarEvent>) => Object.assign(new CalendarEvent(), values);
const meeting = event({
  start: 100,
  end: 200,
  name: 'Meeting',
  type: CalendarEventType.Channel,
  typeId: 9,
  allDay: true,
  noNotifications: true,
  repeat: 'daily',
  inviteUserIds: [4, 5],
  daylightSaving: true,
});
/**
 * What `meeting` looks like when sent as a new event. Place, description and end of repetition are
 * unset, so they do not appear. The two flags differ on purpose: `allday` is written as a digit,
 * while `no_notification` stays a boolean on this path and reads 'true'.
 */
const meetingForm = {
  start: '100',
  end: '200',
  name: 'Meeting',
  type: 'channel',
  type_id: '9',
  company_id: '3',
  allday: '1',
  no_notification: 'true',
  repeat: 'daily',
  invite_user_ids: '[4,5]',
  invite_channel_ids: '[]',
  created_dst: 'true',
};

// Each row gives the call, the path and the expected form, in which all values are text. The row
// for a changed event also names the session field that it involves.
testCalls(
  EventsService,
  {
    list: [(s) => s.list(100, 200), '/events/list', { start: '100', end: '200' }],
    'detail of one': [(s) => s.detail(4), '/events/details', { event_ids: '4' }],
    'detail of some': [(s) => s.detail([4, 5]), '/events/details', { event_ids: '[4,5]' }],
    'save a new event': [(s) => s.save(meeting), '/events/create', meetingForm],
    'save a changed event': [
      (s) =>
        s.save(
          event({
            ...meeting,
            id: 8,
            location: 'Hall',
            description: 'All',
            repeatEnd: 900,
            inviteChannelIds: null,
          }),
        ),
      '/events/edit',
      {
        event_id: '8',
        device_id: 'device-1',
        start: '100',
        end: '200',
        name: 'Meeting',
        location: 'Hall',
        description: 'All',
        type: 'channel',
        type_id: '9',
        company_id: '3',
        allday: '1',
        no_notification: '1',
        repeat: 'daily',
        repeat_end: '900',
        invite_user_ids: '[4,5]',
        invite_channel_ids: 'null',
        created_dst: 'true',
      },
      { session: 'client_key' },
    ],
    delete: [(s) => s.delete([4]), '/events/delete', { event_ids: '[4]' }],
    invite: [(s) => s.invite([5], 4), '/events/invite', { user_ids: '[5]', event_id: '4' }],
    listChannelsHavingEvents: [
      (s) => s.listChannelsHavingEvents(),
      '/events/list_channels_having_events',
      { company_id: '3' },
    ],
    listAvailableCalendars: [(s) => s.listAvailableCalendars(), '/events/list_available_calendars', {}],
  },
  [provideAppStore()],
);

// The form's `user_id` is not among the arguments: it comes from the session.
testCalls(EventResponseService, {
  respond: [
    (s) => s.respond(EventInviteStatus.Declined, { id: 4 }),
    '/events/respond',
    { event_id: '4', user_id: '1', status: 'declined' },
  ],
});

describe('calendar events', () => {
  // Each test gets its own harness and store, so answers and dispatched actions do not leak from
  // one test into the next.
  const setUp = () => {
    const harness = new ApiHarness([provideAppStore()]);
    return { harness, events: harness.inject(EventsService) };
  };

  it('lists the earliest first, and tells an empty time from a failure', async () => {
    const { harness, events } = setUp();
    // The two payloads are used up in turn, one by each `list` call. The start '4' is text, to
    // show that it is read as a number and sorted before 9; the null payload has to give an empty
    // list and no `ApiError`.
    harness.answer(
      '/events/list',
      {
        events: [
          { id: 1, start: 9 },
          { id: 2, start: '4' },
        ],
      },
      null,
    );
    expect(await harness.result(events.list(0, 10))).toMatchObject([{ id: 2 }, { id: 1 }]);
    expect(await harness.result(events.list(0, 10))).toEqual([]);
  });

  it('knows who is invited on every date of a series, though only the first names them', async () => {
    const { harness, events } = setUp();
    // Event 1 occurs at 4 and at 9, and the later date has only the bare id 7. Event 2 lies
    // between them and must keep its own empty list, which shows that invitations are shared by id
    // and not by neighbourhood.
    const named = { id: 1, start: 4, invites: [{ status: 'open', user: { id: 7, first_name: 'Ada' } }] };
    harness.answer('/events/list', {
      events: [named, { id: 2, start: 5 }, { id: 1, start: 9, invites: [{ status: 'open', user: 7 }] }],
    });
    const invited = [{ user: { firstName: 'Ada' } }];
    expect(await harness.result(events.list(0, 10))).toMatchObject([
      { invites: invited },
      { invites: [] },
      { invites: invited },
    ]);
  });

  it('counts an event as saved only when it got an id', async () => {
    const { harness, events } = setUp();
    // The first answer has its id as text and must come out as the number 12. The second has an
    // event without an id, which must not pass for a success.
    harness.answer('/events/create', { event: { id: '12' } }, { event: {} });
    expect(await harness.result(events.save(meeting))).toBe(12);
    expect(await harness.result(events.save(meeting))).toBeInstanceOf(ApiError);
  });

  // The expected pair is first whether the user can still respond, then whether they can decline.
  // An open invitation gives true and false, an accepted one the reverse, and a channel event
  // neither, as only personal events are answered.
  it.each([
    [CalendarEventType.Personal, 'open', [true, false]],
    [CalendarEventType.Personal, 'accepted', [false, true]],
    [CalendarEventType.Channel, 'open', [false, false]],
  ])('a %s event that the user has "%s" can be answered and declined: %j', (type, status, options) => {
    const { events } = setUp();
    // User 1 is the one signed in, so this is the user's own invitation.
    const { invites } = new CalendarEvent().deserialize({
      invites: [{ user: { id: 1, first_name: 'Ada' }, status }],
    });
    const invited = event({ type, invites });
    expect([events.userHasResponseOptions(invited), events.canDecline(invited)]).toEqual(options);
  });

  it('offers the kinds of events that the user may create', () => {
    const { events } = setUp();
    const all = new Permissions(['create_personal_events', 'create_channel_events', 'create_company_events']);
    // The kinds come in a fixed order. Without channels the channel kind drops out although the
    // right to it is there, and empty permissions offer nothing.
    expect(events.getAvailableEventTypes(all, true)).toEqual(['personal', 'channel', 'company']);
    expect(events.getAvailableEventTypes(all, false)).toEqual(['personal', 'company']);
    expect(events.getAvailableEventTypes(new Permissions(), true)).toEqual([]);
  });

  it("lets the managers of an invited channel and of the event's organisation edit, whichever is active", async () => {
    const { harness, events } = setUp();
    const store = harness.inject(Store);
    const company = (id: number, permission: string[]) => new Company().deserialize({ id, permission });
    // The channels belong to company 3, which is not the active one below.
    const channel = (id: number, may_manage: boolean) =>
      new Chat().deserialize({ id, type: 'public', company: 3, membership: { may_manage } });
    // The active organisation, 4, grants the right to company events and organisation 3 does not,
    // so a check that looked at the active one would wrongly allow editing an event of 3.
    store.dispatch(new SetActiveCompanyAction(company(4, ['create_company_events'])));
    store.dispatch(new CompanyAction(CompanyActionType.ADD_COMPANY, company(3, [])));
    store.dispatch(new ChannelAction(ChannelActionType.ADD_CHANNELS, [channel(5, false), channel(6, true)]));
    // The answer is a stream that follows the store, so only its first value is taken.
    const mayEdit = (type: CalendarEventType, inviteChannelIds: number[], typeId?: number) =>
      firstValueFrom(events.userCanEditEvent(event({ type, typeId, inviteChannelIds })));
    expect(await mayEdit(CalendarEventType.Channel, [5])).toBe(false);
    // Managing one of the invited channels is enough: 6 makes up for 5.
    expect(await mayEdit(CalendarEventType.Channel, [5, 6])).toBe(true);
    expect(await mayEdit(CalendarEventType.Channel, [])).toBe(false);
    expect(await mayEdit(CalendarEventType.Company, [], 3)).toBe(false);
    expect(await mayEdit(CalendarEventType.Company, [], 4)).toBe(true);
    // Personal events fall under neither rule, so the answer is false.
    expect(await mayEdit(CalendarEventType.Personal, [])).toBe(false);
  });
});
