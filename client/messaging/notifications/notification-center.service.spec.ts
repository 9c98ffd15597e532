import { ApiNotificationsService } from '@api/account/api-notifications.service';
import { EventResponseService } from '@api/calendar/event-response.service';
import { CalendarEvent } from '@core/models/calendar/calendar-event';
import { User } from '@core/models/people/user';
import { ServerNotification } from '@core/models/server/server-notification';
import { ApiError } from '@core/request/api-error';
import { KeyHandlerService } from '@crypto/chat-keys/key-handler.service';
import { defer, of } from 'rxjs';
import { MessagingHarness } from '../testing/messaging-harness';
import { NotificationActionsService } from './notification-actions.service';
import { NotificationCenterService } from './notification-center.service';

const keyRequest = (id: number) =>
  Object.assign(new ServerNotification(), { id, content: Object.assign(new User(), { id }) });

const getMissingKeys = vi.fn();

/** The server holds key requests of the members 1 to `count`, and refuses to delete the second. */
function setUp(count: number) {
  const server = { held: Array.from({ length: count }, (_, index) => keyRequest(index + 1)), loads: 0 };
  const api = {
    get: (limit: number, offset: number) =>
      defer(async () => (server.loads++, server.held.slice(offset, offset + limit))),
    count: () => of(server.held.length || null),
    delete: (id: number) =>
      defer(async () => {
        if (id === 2) return new ApiError();
        server.held = server.held.filter((held) => held.id !== id);
        return true;
      }),
  };
  const harness = new MessagingHarness([
    { provide: ApiNotificationsService, useValue: api },
    { provide: EventResponseService, useValue: {} },
    { provide: KeyHandlerService, useValue: { getMissingKeys } },
  ]);
  const center = harness.inject(NotificationCenterService);
  return { server, harness, center, listed: () => center.notifications.map(({ id }) => id) };
}

it('goes on deleting after a refusal, and skips nothing on the next page', async () => {
  const { server, center, listed } = setUp(25);
  await center.loadNext(0);
  expect(await center.removeKeyRequestsByUserIDs([1, 2, 3])).toBe(false);
  await center.loadNext();
  await center.loadNext();
  expect(listed()).toEqual(server.held.map(({ id }) => id));
  expect([listed().slice(0, 2), server.loads]).toEqual([[2, 4], 2]);
  expect(center.openNotificationsCount$.value).toBe(23);
});

it('does not miss what changes during a load or with a channel, and reloads an emptied list once', async () => {
  const { server, harness, center, listed } = setUp(0);
  void center.loadNext(0);
  server.held = [keyRequest(7)];
  await center.loadNext(0);
  expect(listed()).toEqual([7]);

  await center.remove(7);
  await vi.waitFor(() => expect(center.isLoading$.value).toBe(false));
  expect([listed(), server.loads]).toEqual([[], 3]);

  server.held = [keyRequest(8)];
  harness.raise('channel_deleted', { channel: { id: 5 } });
  await vi.waitFor(() => expect(center.openNotificationsCount$.value).toBe(1));
});

it('keeps a key request whose missing keys could not be listed, and says so', async () => {
  const { harness, center, listed } = setUp(1);
  getMissingKeys.mockResolvedValueOnce(new ApiError());
  await center.loadNext(0);
  await harness.inject(NotificationActionsService).sendKeys(center.notifications[0]);
  expect([listed(), harness.questions.length]).toEqual([[1], 1]);
});

it('asks for the keys that its user has made elsewhere, as without them it has none to hand over', async () => {
  const { harness, center, listed } = setUp(1);
  getMissingKeys.mockResolvedValueOnce({ channels: [], conversations: [] });
  harness.encryption.isReplaced = () => Promise.resolve(true);
  await center.loadNext(0);
  await harness.inject(NotificationActionsService).sendKeys(center.notifications[0]);
  expect(listed()).toEqual([1]);
  expect(harness.navigated).toHaveBeenCalledWith('/start/set-private-key');
});

it.each([
  [24, 'daily'],
  [25, 'monthly'],
])('opens an event of %i hours in the %s view', async (hours, view) => {
  const { harness } = setUp(0);
  Object.assign(harness.router, { navigate: harness.navigated });
  const start = new Date(2024, 2, 5, 8).getTime() / 1000;
  const content = Object.assign(new CalendarEvent(), { start, end: start + hours * 3600 });
  await harness.inject(NotificationActionsService).showEvent(Object.assign(keyRequest(1), { content }));
  expect(harness.navigated).toHaveBeenCalledWith(['/calendar', view, '2024-3-5']);
});
