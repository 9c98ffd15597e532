/*
 * Lists a day's events in two steps: the first render draws as many rows as the window's height
 * suggests, and once the browser is idle the limit rises to ten. The entries are computed from the
 * events and that limit, so raising it is enough to draw the rest. Events beyond the tenth are
 * only counted in a last line.
 */
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  signal,
} from '@angular/core';
import { whenIdle } from '@base/when-idle';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { currentWindowWidth } from '@core/services/current-window-width';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { occurrenceKey } from '../calendar-dates';
import { EventEntryDirective } from './event-entry.directive';

/**
 * Limits the entries and is also subtracted for the count, so both must use it: 13 events give ten
 * entries and "3 more". With ten or fewer the count is zero or negative, and the template leaves
 * the line out.
 */
const DISPLAY_EVENTS_PER_DAY = 10;
const WEEKS = 6;
/**
 * In pixels. A window 900 high gives 900 / 6 / 24 = 6.25, rounded down to 6, less one: 5 rows at
 * first.
 */
const ROW_HEIGHT = 24;
const MAX_NAME_LENGTH = 13;

function shorten(name: string): string {
  // Spreading splits by code points, so an emoji made of a surrogate pair is not cut in half.
  const characters = [...name];
  return characters.length > MAX_NAME_LENGTH ? `${characters.slice(0, MAX_NAME_LENGTH).join('')}...` : name;
}

/** The events of one day of the month view. */
@Component({
  selector: 'app-event-list',
  imports: [EventEntryDirective, RovingListDirective, TranslatePipe],
  template: `
    <ul appRovingList>
      @for (entry of entries(); track entry.key) {
        <li>
          <button [appEventEntry]="entry.event">
            <span class="kind-dot" [class.bar]="showCompactEventInfo()"></span>
            @if (!showCompactEventInfo()) {
              <bdi class="cut">{{ entry.name }}</bdi>
            }
          </button>
        </li>
      }
      @if (count() > 0) {
        <li class="more cut">{{ 'dashboard.calendar.eventList.Xmore' | translate: { count: count() } }}</li>
      }
    </ul>
  `,
  styleUrls: ['../kinds.css', './event-list.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EventListComponent {
  readonly events = input.required<readonly CalendarEvent[]>();
  private readonly isPhone = inject(BrowserSupportService).isMobileBrowser;
  /** A seventh of such a window is too short for a name. */
  protected readonly showCompactEventInfo = computed(() => this.isPhone || currentWindowWidth() < 560);

  /** At first only what a cell can show without scrolling, so that a full month appears sooner. */
  private readonly drawnRows = signal(
    Math.min(DISPLAY_EVENTS_PER_DAY, Math.floor(innerHeight / WEEKS / ROW_HEIGHT) - 1),
  );
  /**
   * Only the drawn name is shortened; the event keeps its full name for the label and tooltip.
   */
  protected readonly entries = computed(() =>
    this.events()
      .slice(0, this.drawnRows())
      .map((event) => ({ event, key: occurrenceKey(event), name: shorten(event.name) })),
  );
  /** Of the events that have no entry. */
  protected readonly count = computed(() => this.events().length - DISPLAY_EVENTS_PER_DAY);

  constructor() {
    afterNextRender(() => whenIdle(() => this.drawnRows.set(DISPLAY_EVENTS_PER_DAY)));
  }
}
