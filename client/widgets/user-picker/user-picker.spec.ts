/*
 * Runs the real picker component against a stub of `PickerLists` and checks which pages it
 * requests, what it lists and whom it chooses. `setUp` records each request together with a
 * subject for its answer, so a test decides when and in which order answers arrive, late and
 * outdated ones included. Most tests follow one pattern: `type` or click, `answer` the request
 * that this caused, then look at the rows or the chosen people. The app store, the user settings
 * and the component's template are real, while session, socket and online status are replaced.
 */
import { TestBed } from '@angular/core/testing';
import { SearchFilter, UserPickerEndpoints } from '@core/models/people/user-search';
import { Permissions } from '@core/models/company/permissions';
import { User } from '@core/models/people/user';
import { UserGroup } from '@core/models/people/user-group';
import { UserSettings } from '@core/models/people/user-settings';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { OnlineStatusService } from '@core/services/online-status.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { provideAppStore } from '@core/store/app-state';
import { UserInfoAction, UserInfoActionType } from '@core/store/user-info';
import { FormCare } from '@kit/modal/form-care';
import { Store } from '@ngrx/store';
import { provideTranslateService } from '@ngx-translate/core';
import { userEvent } from 'vitest/browser';
import { BehaviorSubject, NEVER, of, Subject } from 'rxjs';
import { PickerLists, type UserPageRequest } from './picker-lists.service';
import { UserPickerComponent } from './user-picker.component';

/**
 * Ids and first names share their number: `people(10, 2)` gives Ann10 Lee and Ann11 Lee with ids
 * 10 and 11.
 */
const people = (from: number, count: number) =>
  Array.from({ length: count }, (_, n) =>
    Object.assign(new User(), { id: from + n, firstName: `Ann${from + n}`, lastName: 'Lee' }),
  );

async function setUp(
  inputs: Record<string, unknown> = {},
  permissions: string[] = [],
  savedFilter: number[] = [],
  groups: UserGroup[] = [],
) {
  const requests: { request: UserPageRequest; answer: Subject<User[] | ApiError> }[] = [];
  // Each call leaves its own open subject in `requests`, in the order of asking. An answer to an
  // older entry plays a slow server whose reply is out of date.
  const users = (_: unknown, request: UserPageRequest) => {
    const answer = new Subject<User[] | ApiError>();
    requests.push({ request, answer });
    return answer;
  };
  const reconnect$ = new Subject<Date>();
  const userSettings = new UserSettings();
  // Company 7 is also the default `companyId` below; under another one the picker would not find
  // this filter.
  userSettings.setSearchFilter(7, SearchFilter.ContactList, savedFilter);
  TestBed.configureTestingModule({
    providers: [
      provideAppStore(),
      provideTranslateService(),
      { provide: OnlineStatusService, useValue: { onlineStatusUpdates: () => NEVER } },
      { provide: SocketConnectionService, useValue: { reconnect$ } },
      { provide: PickerLists, useValue: { users, groups: () => of(groups) } },
      {
        provide: TolvarinService,
        useValue: { userSettings, userSettings$: new BehaviorSubject(userSettings), appType: '' },
      },
    ],
  });
  const own = Object.assign(new User(), { id: 1, permissions: new Permissions(permissions) });
  TestBed.inject(Store).dispatch(new UserInfoAction(UserInfoActionType.SET_USERINFO, own));
  const fixture = TestBed.createComponent(UserPickerComponent);
  // The test's inputs come last and win. As a company is given, the picker does not wait for an
  // active one in the store.
  const all = { userPickerEndpoints: UserPickerEndpoints.CreateConversation, companyId: 7, ...inputs };
  for (const [name, value] of Object.entries(all)) fixture.componentRef.setInput(name, value);
  await fixture.whenStable();
  const element: HTMLElement = fixture.nativeElement;
  const rows = () => [...element.querySelectorAll<HTMLElement>('app-select-scroller-item')];
  // The default is worked out at each call, so without a position the newest request is answered.
  const answer = async (users: User[] | ApiError, position = requests.length - 1) => {
    requests[position].answer.next(users);
    await fixture.whenStable();
  };
  const type = async (text: string) => {
    const field = element.querySelector('input')!;
    field.value = text;
    field.dispatchEvent(new Event('input'));
    // Counted after the event, which works because the field reports its text only after a pause.
    // The text has to differ from the current search: `filter` ignores an equal term, no request
    // follows and the wait times out.
    const count = requests.length;
    await vi.waitFor(() => expect(requests.length).toBeGreaterThan(count));
  };
  return { fixture, picker: fixture.componentInstance, element, requests, rows, answer, type, reconnect$ };
}

describe('user picker', () => {
  it('shows the newest search only, and lists everybody again after a pick', async () => {
    const { picker, requests, rows, answer, type, fixture } = await setUp();
    await type('ann');
    await answer(people(10, 2));
    await answer(people(90, 50), 0); // the first, slow listing
    expect(rows()).toHaveLength(2);

    // The pick clears the search, and going from 'ann' back to '' restarts the listing. That is
    // the third request expected below.
    rows()[0].click();
    await fixture.whenStable();
    expect(picker.selectedUsers().map(({ id }) => id)).toEqual([10]);
    expect(requests.map(({ request }) => request.search)).toEqual(['', 'ann', '']);
  });

  it('lists groups first, but in a search the best match, which an early Enter chooses', async () => {
    // The groups get ids 0 and 1, as do the people below. Rows stay distinct only because `asChip`
    // turns a group's id into 'group0' or 'group1'.
    const groups = ['Marketing', 'Night marshals'].map((name, id) =>
      Object.assign(new UserGroup(), { id, name }),
    );
    const person = (id: number, firstName: string, lastName: string) =>
      Object.assign(new User(), { id, firstName, lastName });
    const found = [person(0, 'Lene', 'Marwick'), person(1, 'Mara', 'Lindqvist')];
    const { picker, element, fixture, rows, answer, type } = await setUp(
      { showUserGroups: true },
      [],
      [],
      groups,
    );
    const names = () => rows().map((row) => row.querySelector('.cut')!.textContent);
    const field = element.querySelector('input')!;
    await answer(found);
    expect(names()).toEqual(['Marketing', 'Night marshals', 'Lene Marwick', 'Mara Lindqvist']);

    await type('mar');
    // Pressed before the answer, when a search shows no rows yet. The choice has to wait for the
    // new results and must not fall on a row of the former list.
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
    await fixture.whenStable();
    expect(names()).toEqual([]);
    await answer(found);
    // Mara was sent second but matches at the start of her name, unlike Lene Marwick. Marketing
    // matches just as well, and people go before groups that match alike.
    expect(picker.selectedUsers()).toEqual([found[1]]);

    await type('mar');
    await answer(found);
    // Mara is missing because chosen people are shown as chips. Marwick and marshals both match in
    // the second word, so the person precedes the group.
    expect(names()).toEqual(['Marketing', 'Lene Marwick', 'Night marshals']);
  });

  it('chooses everybody whose names are typed in a row, however slow the lists are', async () => {
    const { picker, element, fixture, requests, rows, answer } = await setUp();
    const field = element.querySelector('input')!;
    field.focus();
    // All keys are pressed before any search is answered. The text after each Enter has to be kept
    // until the choice before it is made, and the extra Enter after Nadia must choose nobody.
    await userEvent.keyboard('Yusuf{Enter}Nadia{Enter}{Enter}Ka');
    for (const [id, firstName] of ['Yusuf', 'Nadia'].entries()) {
      await vi.waitFor(() => expect(requests.at(-1)!.request.search).toBe(firstName));
      // The searched person comes with two others, so a stray Enter would have somebody to choose.
      await answer([Object.assign(new User(), { id, firstName }), ...people(10, 2)]);
    }
    await vi.waitFor(() => expect(field.value).toBe('Ka'));
    expect(picker.selectedUsers().map(({ firstName }) => firstName)).toEqual(['Yusuf', 'Nadia']);

    // A choice is no typing: one Enter more chooses nobody else.
    await userEvent.keyboard('{Backspace}{Backspace}');
    await vi.waitFor(() => expect(requests.at(-1)!.request.search).toBe(''));
    await answer(people(10, 3));
    rows()[0].click();
    await fixture.whenStable();
    await userEvent.keyboard('{Enter}');
    expect(picker.selectedUsers()).toHaveLength(3);
  });

  it('has a typed name chosen, unless that is done', async () => {
    const [ann, otherAnn] = people(10, 2);
    const { element, fixture, rows, answer, type } = await setUp();
    const field = element.querySelector('input')!;
    const isOpen = () => !TestBed.inject(FormCare).checkFinished();
    await answer([ann, otherAnn]);
    // A busy page hears of the letters and the choice in one go.
    field.value = 'ann';
    field.dispatchEvent(new Event('input'));
    // Lets only microtasks run, so the click comes before the field has reported 'ann'. The pick
    // must still empty the field, and the late report must not start a search.
    await Promise.resolve();
    rows()[0].click();
    await fixture.whenStable();
    expect(field.value).toBe('');

    await type('lee ann');
    // Still open in both states: first because the answer is pending, then because Ann11 is listed
    // and not chosen.
    expect(isOpen()).toBe(true);
    await answer([ann, otherAnn]);
    expect(isOpen()).toBe(true);
    await type('ann10');
    await answer([ann]);
    // Ann10 is already a chip, so no row is left to choose and the typed name counts as done. With
    // 'anton' below nobody is found either, but no chip has that name, so the input stays
    // unfinished.
    expect(isOpen()).toBe(false);
    await type('anton');
    await answer([]);
    expect(isOpen()).toBe(true);
  });

  it('asks for the next page at once when the first has only people who are left out', async () => {
    // Exactly `PAGE_SIZE` people, so the page is full and more may follow although none of it can
    // be shown. The message that nobody was found must not appear in between.
    const usersToExclude = people(10, 50);
    const { element, requests, rows, answer } = await setUp({ usersToExclude });
    await answer(usersToExclude);
    expect([requests.length, element.querySelector('.none')]).toEqual([2, null]);
    await answer(people(60, 1));
    expect(rows()).toHaveLength(1);
  });

  it('takes no more people than allowed, and gives a removed one back to the list', async () => {
    const { picker, element, rows, answer, fixture } = await setUp({ userLimit: 2 });
    await answer(people(10, 20));
    for (let pick = 0; pick < 3; pick++) {
      // A chosen person leaves the list, so the first row is Ann10, then Ann11, then Ann12. The
      // third click meets a full picker and changes nothing.
      rows()[0].click();
      await fixture.whenStable();
    }
    expect(picker.selectedUsers().map(({ id }) => id)).toEqual([10, 11]);
    element.querySelector<HTMLElement>('.remove')!.click();
    await fixture.whenStable();
    expect(rows()[0].textContent).toContain('Ann10');
  });

  it('shows after a disconnect who joined, left or has a new name, on all pages that were scrolled to', async () => {
    const { fixture, picker, element, requests, answer, type, reconnect$ } = await setUp();
    // Bracket access reaches the protected signal, which holds all loaded people whether or not
    // their rows are drawn.
    const names = () => picker['listedUsers']().map(({ firstName }) => firstName);
    const asked = () => requests.at(-1)!.request;
    await answer(people(10, 50));
    picker['listing'].loadNext();
    await answer(people(60, 50));
    reconnect$.next(new Date());
    await fixture.whenStable();
    expect([asked(), names().length]).toMatchObject([{ offset: 0, limit: 100 }, 100]);

    // The user scrolls on before the answer comes.
    picker['listing'].loadNext();
    // The waiting refresh of 100 and the next page of 50 become one request from the start. The
    // answer to the replaced request, at position 2, is empty and must not clear the list.
    expect(asked()).toMatchObject({ offset: 0, limit: 150 });
    await answer([], 2);
    // Ids 10 to 159 without 11, who left. With Ann9 in front, who joined, that makes 1 + 1 + 148 =
    // 150 people.
    const [renamed, , ...others] = people(10, 150);
    renamed.firstName = 'Anna';
    await answer([...people(9, 1), renamed, ...others]);
    expect([names().length, ...names().slice(0, 3)]).toEqual([150, 'Ann9', 'Anna', 'Ann12']);
    // Enter would else choose somebody else.
    expect(element.querySelector('.highlighted')!.textContent).toContain('Anna');
    picker['listing'].loadNext();
    expect(asked()).toMatchObject({ offset: 150, limit: 50 });

    // Another server may send fewer at once, and somebody may join between two answers. Readers keep their place.
    reconnect$.next(new Date());
    await answer(people(10, 100));
    // The refresh covers the page of 50 just asked for as well, so 200 are wanted. After 100 of
    // them the other 100 are requested, and the old 150 names stay on show meanwhile.
    expect([asked(), names().length]).toMatchObject([{ offset: 100, limit: 100 }, 150]);
    await answer(people(109, 100));
    // Ann109 comes in both answers and is listed once: ids 10 to 208 are 199 people. The next
    // offset is still 200, as it counts what the server sent.
    expect([names().length, names().at(-1)]).toEqual([199, 'Ann208']);
    picker['listing'].loadNext();
    expect(asked()).toMatchObject({ offset: 200, limit: 50 });

    reconnect$.next(new Date());
    await type('ann');
    await answer(people(10, 2));
    // This answers the refresh from before the search, which must not replace the two people
    // found.
    await answer(people(10, 150), requests.length - 2);
    expect(names()).toEqual(['Ann10', 'Ann11']);
  });

  it('opens its floating list by key, and closes it as the focus moves on', async () => {
    const { fixture, element } = await setUp({ selectionOverlay: true });
    const press = async (key: string, shiftKey = false) => {
      const event = new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true });
      element.querySelector('input')!.dispatchEvent(event);
      await fixture.whenStable();
      // Searches the whole document, as the panel may be attached outside the picker's element. A
      // scripted Tab moves no focus, so the key event itself has to close the list.
      return document.querySelectorAll('app-selection-list').length;
    };
    expect([await press('ArrowDown'), await press('Tab')]).toEqual([1, 0]);
    expect([await press('ArrowDown'), await press('Tab', true)]).toEqual([1, 0]);
  });

  it('asks for a letter first where people may not be browsed', async () => {
    const { element, requests, type } = await setUp({}, ['restriction_userlist_requires_input']);
    // `mayList` refuses an empty search under this permission, so `requestPage` returns null and
    // nothing is sent.
    expect(requests).toHaveLength(0);
    expect(element.querySelector('app-info-banner')).not.toBeNull();
    await type('a');
    expect(requests[0].request.search).toBe('a');
  });

  it('limits nobody to a contact group that no longer exists', async () => {
    const { requests } = await setUp({}, [], [99]);
    // Group 99 is saved but not among the loaded groups, so the filter shrinks from one id to
    // none. The listing may restart on the way, hence the look at the last request.
    expect(requests.at(-1)!.request.groupIds).toBeUndefined();
  });

  it('names the saved filter in which nobody was found, and searches everybody instead', async () => {
    const group = Object.assign(new UserGroup(), { id: 4, name: 'On call' });
    const { element, requests, rows, answer, type } = await setUp({}, [], [4], [group]);
    await type('ann');
    await answer([]);
    const text = element.querySelector('.none')!;
    expect(text.textContent).toContain('nobodyInGroups');
    text.querySelector('button')!.click();
    // No wait is needed: the click restarts the listing at once. The term stays while the group
    // limit is dropped.
    expect(requests.at(-1)!.request).toMatchObject({ search: 'ann', groupIds: undefined });
    await answer(people(10, 1));
    expect(rows()).toHaveLength(1);
  });

  it('says that a list could not be loaded, and loads it at the next try', async () => {
    const { element, rows, answer, fixture } = await setUp();
    // The error arrives as a value and not as a failure of the stream, just as `PickerLists` hands
    // it on.
    await answer(new ApiError());
    element.querySelector<HTMLElement>('[role="alert"] button')!.click();
    await fixture.whenStable();
    await answer(people(10, 3));
    expect(rows()).toHaveLength(3);
  });
});
