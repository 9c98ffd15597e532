/*
 * Runs the dialog that creates or edits a calendar event. The inputs seed one `value` signal, the
 * handlers write to it through `change`, and computed checks decide whether it may be submitted.
 * `onSubmit` turns the value into an event, asks about a changed series and about overlaps, and
 * then creates the event or lays the user's edits over its latest stored state. The outcome of
 * each step travels as a value: true goes on, false returns to the form, and an ApiError ends as a
 * message.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { EventsService } from '@api/calendar/events.service';
import { orDone } from '@api/steps';
import { daysOfEvent, endFor, lastMinuteOfDay } from '@base/event-days';
import { isSame } from '@base/lay-edits';
import { CalendarEvent, type CalendarEventType, isSeries } from '@core/models/calendar/calendar-event';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectPermissions } from '@core/store/permissions';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { DateTimePickerComponent } from '@kit/date-time/date-time-picker.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { HoldTypingDirective } from '@kit/directives/hold-typing.directive';
import { injectDialogError } from '@kit/modal/dialog-error';
import { injectDialogs } from '@kit/modal/dialogs';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { GONE, injectSharedEdits, orGone } from '@kit/modal/shared-edits';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { DepartedPeopleService } from '@messaging/chats/departed-people.service';
import { Store } from '@ngrx/store';
import { UserPickerComponent } from '@widgets/user-picker/user-picker.component';
import dayjs, { type Dayjs } from 'dayjs';
import { firstValueFrom } from 'rxjs';
import { EventRepeatOption } from '../event-repeat-option';
import { inviteeOf } from '../invitees';
import { injectOwnChannels } from '../page/own-channels';
import { ChannelChooserComponent } from './channel-chooser.component';
import {
  areAtOnce,
  type Author,
  channelTypeEventHasChannelsSelected,
  type EventFields,
  type EventFormValue,
  fieldsOf,
  getEventFormValue,
  getEventFromEventForm,
  newEventFormValue,
  startDateBeforeEndDateValidations,
  startOfDay,
} from './event-form-rules';

const TEXTS = 'dashboard.calendar.eventForm';
/** Short messages of the server that have a text. */
const REFUSALS = [
  'channels',
  'invitaionsFailed',
  'invalid_values',
  'invalid_repeatDate',
  'no_permission',
] as const;

/**
 * Belong together as one decision about time: `edits` receives them as a group, and
 * `mayChangeSeries` asks its question if one of them differs.
 */
const TIME_FIELDS = ['start', 'end', 'allDay', 'repeat', 'repeatEnd'] as const;

/** An all-day event takes its days from the first to the last minute. */
const spanOf = ({ allDay, startDateTime, endDateTime }: EventFormValue): { start: Date; end: Date } =>
  allDay
    ? { start: startOfDay(startDateTime), end: lastMinuteOfDay(endDateTime) }
    : { start: startDateTime, end: endDateTime };

/** As the form would send them untouched, so that only the user's edits differ. */
const untouched = (event: CalendarEvent, author: Author): EventFields => {
  // Rebuilt from the invitations, so that this also works for a freshly fetched record. No known
  // users are needed, because only the ids of the members reach the result.
  const members = event.invites.map((invite) => inviteeOf(invite, []));
  return fieldsOf(getEventFromEventForm({ ...getEventFormValue(event), members }, author, event));
};

/** The dialog that creates an event or edits one. */
@Component({
  selector: 'app-event-form',
  imports: [
    ChannelChooserComponent,
    DateTimePickerComponent,
    DIALOG_PARTS,
    FocusOnInitDirective,
    FormRedirectionGuardComponent,
    FormsModule,
    HoldTypingDirective,
    IconButtonComponent,
    LabelInputComponent,
    SelectBoxComponent,
    ToggleComponent,
    UserPickerComponent,
  ],
  templateUrl: './event-form.component.html',
  styleUrl: './event-form.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EventFormComponent {
  /** The event to edit, with its invited users as `members`. */
  readonly event = input<CalendarEvent>();
  /** The day of a new event. */
  readonly selectedDate = input<Dayjs>(dayjs());
  readonly closed = output<void>();
  protected readonly isInSeries = computed(() => {
    const event = this.event();
    return !!event && isSeries(event);
  });
  private readonly api = inject(EventsService);
  private readonly session = inject(TolvarinService);
  private readonly departed = inject(DepartedPeopleService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly dialogs = injectDialogs();
  private readonly permissions = inject(Store).selectSignal(selectPermissions);
  private readonly channels = injectOwnChannels();

  protected readonly repeatOptions = Object.values(EventRepeatOption).map((value) => ({
    value,
    text: `${TEXTS}.repeatOptions.${value}`,
  }));

  /**
   * Starts anew whenever the event or, for a new one, the selected day changes, which drops what
   * was entered. Between such changes it is written to like a plain signal.
   */
  protected readonly value = linkedSignal(() => {
    const event = this.event();
    return event ? getEventFormValue(event) : newEventFormValue(this.selectedDate());
  });
  protected readonly availableChannels = computed(() =>
    this.channels().filter(({ membership }) => membership.canWrite),
  );
  /**
   * An existing event keeps its type, so that is the only option. A new one offers what the
   * permissions allow, and nothing while there are no permissions.
   */
  protected readonly availableEventTypes = computed(() => {
    const [event, permissions] = [this.event(), this.permissions()];
    const creatable = permissions
      ? this.api.getAvailableEventTypes(permissions, this.availableChannels().length > 0)
      : [];
    return (event ? [event.type] : creatable).map((value) => ({
      value,
      text: `${TEXTS}.eventTypes.${value}`,
    }));
  });
  /**
   * False for a new event. An event without a creator counts as foreign once the session has a
   * user.
   */
  protected readonly isForeign = computed(
    () => !!this.event() && this.event()?.creator?.id !== this.session.userInfo?.id,
  );
  /**
   * Null without a modifier, as for a new event. `lastModified` is taken as Unix seconds and shown
   * in local time.
   */
  protected readonly lastChange = computed(() => {
    const { modifier, lastModified } = this.event() ?? {};
    if (!modifier) return null;
    const time = dayjs.unix(Number(lastModified));
    const { firstName, lastName } = modifier;
    return { firstName, lastName, date: time.format('DD.MM.YYYY'), time: time.format('HH:mm') };
  });
  protected readonly pickerType = computed(() => (this.value().allDay ? 'calendar' : 'both'));
  protected readonly hasName = computed(() => this.value().name.trim() !== '');
  protected readonly dateError = computed(() =>
    startDateBeforeEndDateValidations(this.value(), this.event()),
  );
  /**
   * The test of the type matters beyond the button: `getEventFromEventForm` asserts that the type
   * is not null and relies on this check having passed.
   */
  protected readonly isValid = computed(
    () =>
      this.hasName() &&
      !!this.value().type &&
      channelTypeEventHasChannelsSelected(this.value()) &&
      !this.dateError(),
  );
  /**
   * True while a submission is under way. Without it, a second click during one of the awaits
   * would send the event twice.
   */
  protected readonly preventSubmission = signal(false);
  /**
   * Set when a chosen end lies before the start. While it is true, `onSubmit` returns without
   * doing anything.
   */
  protected readonly dateModal = signal(false);
  /** Why saving failed: a translation key or the server's own words. */
  protected readonly infoMessage = injectDialogError();
  private readonly edits = injectSharedEdits<EventFields>(
    {
      name: `${TEXTS}.placeholder.name`,
      description: `${TEXTS}.placeholder.description`,
      location: `${TEXTS}.placeholder.location`,
      start: `${TEXTS}.placeholder.from`,
      end: `${TEXTS}.placeholder.to`,
      allDay: `${TEXTS}.placeholder.from`,
      repeat: `${TEXTS}.placeholder.repeat`,
      repeatEnd: `${TEXTS}.placeholder.repeatUntil`,
      noNotifications: `${TEXTS}.placeholder.sendNotifications`,
      inviteUserIds: `${TEXTS}.placeholder.membersOptional`,
      inviteChannelIds: `${TEXTS}.placeholder.channels`,
    },
    [TIME_FIELDS],
  );

  constructor() {
    // Preselects the first type once there is one. Permissions and channels may arrive after the
    // form was built, so a single choice in the constructor could meet an empty list. The test for
    // null keeps a type that is already set.
    effect(() => {
      const [first] = this.availableEventTypes();
      if (first && this.value().type === null) this.change({ type: first.value });
    });
  }

  protected change(changes: Partial<EventFormValue>): void {
    this.value.update((value) => ({ ...value, ...changes }));
  }

  /**
   * A real change of type empties both lists of invitees. Choosing the current type again must
   * not, or the invitations would be lost.
   */
  protected onEventTypeChange(type: CalendarEventType): void {
    if (type !== this.value().type) this.change({ type, members: [], channelInvites: [] });
  }

  /** An end before the start is refused, and the former one stays. */
  protected validateDates(field: 'startDateTime' | 'endDateTime', date: Date | null): void {
    // The form value has no place for a missing start or end, so an absent date changes nothing.
    if (!date) return;
    const former = spanOf(this.value());
    // For an all-day event both ends are widened to whole days before they are compared, so the
    // same day may be both start and end.
    const { start, end } = spanOf({ ...this.value(), [field]: date });
    const isEnd = field === 'endDateTime';
    this.dateModal.set(isEnd && end < start);
    // The new end is taken only if the end was edited and does not precede the start; otherwise
    // `endFor` derives it from the start and the former span. With 12:00 to 13:00, an end of 14:00
    // is kept, while 11:00 raises the modal.
    this.change({ startDateTime: start, endDateTime: isEnd && end >= start ? end : endFor(start, former) });
  }

  protected async onSubmit(): Promise<void> {
    // A tap on the button first ends the typing in a date field, whose end may then be refused.
    if (!this.isValid() || this.preventSubmission() || this.dateModal()) return;
    this.preventSubmission.set(true);
    const author: Author = { userId: this.session.userInfo!.id, companyId: this.session.company!.id };
    const event = getEventFromEventForm(this.value(), author, this.event());
    // A false from the first question skips the overlap check. The outcome is true, false or an
    // ApiError, and since an error object is truthy too, the next line has to compare with `true`.
    const isWanted = (await this.mayChangeSeries(event, author)) && (await this.mayOverlap(event));
    // False if the user turned back at one of the questions, an ApiError if something failed,
    // otherwise what saving returned. With false the form stays open.
    const result = isWanted === true ? await this.save(event, author) : isWanted;
    this.preventSubmission.set(false);
    // The overlap check failed, so nothing was sent and the general failure text is shown.
    if (isWanted instanceof ApiError) this.infoMessage.set('dashboard.calendar.failure.save');
    else if (result instanceof ApiError) this.onSubmitError(result);
    else if (this.destroyRef.destroyed) {
      // The form was left before a question about it could be answered, so nothing was saved.
      if (result === false) this.infoMessage.set('dashboard.calendar.failure.save');
    } else if (result !== false) this.closed.emit();
  }

  /** False if the user turns back to the form. */
  private async save(wanted: CalendarEvent, author: Author): Promise<unknown> {
    const opened = this.event();
    if (!opened) return this.create(wanted, author);
    // Someone else may have changed the event while the form was open, so the stored state is
    // fetched before the edits are laid over it.
    const record = orGone(await firstValueFrom(this.api.detail(opened.id!)));
    if (record instanceof ApiError) return record;
    const latest = new CalendarEvent().deserialize(record);
    // What differs between `opened` and `wanted` is the user's edit, and what differs between
    // `opened` and `latest` was changed elsewhere. All three have the shape the form sends, so
    // values that the form merely rewrites do not pass for edits.
    const edits = await this.edits.layOver({
      opened: untouched(opened, author),
      latest: untouched(latest, author),
      wanted: fieldsOf(wanted),
    });
    // Without a result the user has turned back, and false is returned. Otherwise the merged
    // fields replace those in `wanted`, while the rest, such as id and type, stays as the form
    // built it.
    return !!edits && firstValueFrom(this.api.save(Object.assign(wanted, edits.record)));
  }

  private create(event: CalendarEvent, author: Author): Promise<number | CalendarEvent[] | ApiError> {
    // A new event has no id to look for, so it is recognised in the listing by its content.
    const isListed = (events: CalendarEvent[]) =>
      events.some((other) => isSame(untouched(other, author), fieldsOf(event)));
    return firstValueFrom(
      this.api.save(event).pipe(orDone(() => this.api.list(event.start, event.end), isListed)),
    );
  }

  /** Who opened a single date may not expect that the others change with it. */
  private async mayChangeSeries(event: CalendarEvent, author: Author): Promise<boolean> {
    const edited = this.event();
    // New events and single dates need no question.
    if (!edited || !this.isInSeries()) return true;
    const former = untouched(edited, author);
    // Compared with the opened event as the form would send it, not with its raw fields. A series
    // whose name or invitations alone were edited passes without a question.
    if (TIME_FIELDS.every((name) => event[name] === former[name])) return true;
    return this.dialogs.confirm({
      title: `${TEXTS}.changeSeries.title`,
      message: `${TEXTS}.changeSeries.message`,
      parameters: { date: daysOfEvent(event).first.format('dddd, DD.MM.YYYY') },
      confirm: `${TEXTS}.changeSeries.confirm`,
    });
  }

  /** True if nothing else takes place at the time, or the user does not mind. */
  private async mayOverlap(event: CalendarEvent): Promise<boolean | ApiError> {
    const listed = await firstValueFrom(this.api.list(event.start, event.end));
    if (listed instanceof ApiError) return listed;
    // The edited event is itself in the list and is skipped by its id. An event from 13:00 to
    // 14:00 does not clash with one from 12:00 to 13:00, even if the server lists it.
    if (!listed.some((other) => other.id !== event.id && areAtOnce(event, other))) return true;
    return this.dialogs.confirm({
      title: `${TEXTS}.confirmationModal.title`,
      message: `${TEXTS}.confirmationModal.message`,
      confirm: `${TEXTS}.confirmationModal.confirm`,
      cancel: `${TEXTS}.confirmationModal.reject`,
    });
  }

  private onSubmitError(error: ApiError): void {
    const { shortMessage, status } = error;
    // The server refuses only new invitations of people who have left the organisation.
    if (shortMessage === 'invitaionsFailed') void this.departed.explain(error, this.value().members);
    // Only the listed messages have a translation here. For others, the fallback given to `textOr`
    // is the short message if the error has a non-zero status, else the general failure key.
    const known = REFUSALS.find((refusal) => refusal === shortMessage);
    if (shortMessage === GONE) this.infoMessage.set('sharedEdits.gone');
    else if (known) this.infoMessage.set(`${TEXTS}.errorMessages.${known}`);
    else this.infoMessage.set(error.textOr((status && shortMessage) || 'dashboard.calendar.failure.save'));
  }
}
