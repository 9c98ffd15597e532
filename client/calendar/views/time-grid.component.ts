import {
  afterNextRender,
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  ElementRef,
  inject,
  input,
} from '@angular/core';
import { EventsService } from '@api/calendar/events.service';
import { TranslateService } from '@ngx-translate/core';
import { type CalendarDate, isWeekend, occurrenceKey } from '../calendar-dates';
import { LoadedEventsService } from '../page/loaded-events.service';
import { EventEntryDirective } from './event-entry.directive';
import { layOutDay, SLOT_HIGHT_VALUE } from './slot-layout';

/** An event is in sight if this much of it is, which is enough to read its name. */
const NAME_HEIGHT_PX = 20;

/** The hours of one day or of several side by side, with the timed events as blocks. */
@Component({
  selector: 'app-time-grid',
  imports: [EventEntryDirective],
  template: `
    <div class="label hours" aria-hidden="true">
      @for (hour of hours; track hour) {
        <span>{{ hour }}</span>
      }
    </div>
    @for (column of columns(); track column.label) {
      <div class="slots" role="group" [class.weekend]="column.isShaded" [attr.aria-label]="column.label">
        @for (block of column.blocks; track occurrenceKey(block.event)) {
          <div
            [style.inset-inline]="block.left + '% ' + block.right + '%'"
            [style.top.rem]="block.top"
            [style.height.rem]="block.height"
          >
            <button
              class="block"
              [class.short]="block.height <= slotHeight"
              [class.shared]="block.left || block.right"
              [appEventEntry]="block.event"
            >
              <bdi>{{ block.event.name }}</bdi>
            </button>
          </div>
        }
      </div>
    }
  `,
  styleUrls: ['./blocks.css', '../kinds.css', './time-grid.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { role: 'region', tabindex: '0', '[attr.aria-label]': 'label' },
})
export class TimeGridComponent {
  readonly days = input.required<readonly Pick<CalendarDate, 'date' | 'events'>[]>();
  /** How far it is scrolled at first, in slots. */
  readonly firstSlot = input.required<number>();

  protected readonly label = inject(TranslateService).instant('dashboard.calendar.dailyView.hours') as string;
  protected readonly slotHeight = SLOT_HIGHT_VALUE;
  protected readonly occurrenceKey = occurrenceKey;
  protected readonly hours = Array.from({ length: 24 }, (_, hour) => `${String(hour).padStart(2, '0')}:00`);
  protected readonly columns = computed(() =>
    this.days().map(({ date, events }, _, days) => ({
      label: date.format('dddd, D MMMM YYYY'),
      isShaded: days.length > 1 && isWeekend(date),
      blocks: layOutDay(events, date),
    })),
  );

  constructor() {
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    afterNextRender(() => {
      const rem = parseFloat(getComputedStyle(document.documentElement).fontSize);
      element.scrollTop = Math.floor(this.firstSlot() * SLOT_HIGHT_VALUE * rem);
    });
    const { soughtId } = inject(EventsService);
    const { isLoading } = inject(LoadedEventsService);
    // Scrolls to the event that the user came for. Without one, it scrolls to the first event if none is in sight, as a
    // day with only a night shift would look empty. It does so once for the same days, and leaves the rest to the user.
    let settledDays = '';
    afterRenderEffect(() => {
      const days = this.columns().map(({ label }) => label);
      const events = this.columns().flatMap((column) => column.blocks.map(({ event }) => event));
      const sought = events.findIndex(({ id }) => id === soughtId());
      if (isLoading() || !events.length || (sought < 0 && settledDays === days.join())) return;
      settledDays = days.join();
      if (sought >= 0) soughtId.set(null);
      const blocks = [...element.querySelectorAll('.block')];
      const { top, bottom } = element.getBoundingClientRect();
      const isInSight = (block: Element) => {
        const place = block.getBoundingClientRect();
        return place.bottom > top + NAME_HEIGHT_PX && place.top + NAME_HEIGHT_PX < bottom;
      };
      const wanted = sought < 0 ? blocks : [blocks[sought]];
      if (!wanted.some(isInSight)) wanted[0].scrollIntoView();
    });
  }
}
