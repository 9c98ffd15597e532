/*
 * Heads an event's detail view with its name and a menu whose entries depend on what the user may
 * do. Two independent checks decide: mayChange opens editing and deleting, showResponseOptions
 * opens accepting and declining. The menu button appears if at least one of them holds, so it does
 * not open an empty menu. Choosing an entry emits the event to the parent, and the component
 * itself changes nothing.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { EventsService } from '@api/calendar/events.service';
import type { CalendarEvent } from '@core/models/calendar/calendar-event';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { DisplayTextPipe } from '@kit/text/display-text.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';

/** An event's kind and name, and the menu of what the user may do with it. */
@Component({
  selector: 'app-event-detail-header',
  imports: [
    DisplayTextPipe,
    IconButtonComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    TranslatePipe,
  ],
  template: `
    <span class="kind-dot" [attr.data-kind]="event().type"></span>
    <h2>
      <bdi>{{ event().name | displayText }}</bdi>
    </h2>
    @if (mayChange() || showResponseOptions()) {
      <app-icon-button hoverText="label.more" icon="moreVertical" [appMenu]="menu" />
    }
    <app-menu #menu>
      @if (mayChange()) {
        <app-menu-item (action)="edit.emit(event())">{{
          'dashboard.calendar.eventListHeader.edit' | translate
        }}</app-menu-item>
        <app-menu-item class="danger" (action)="delete.emit(event())">{{
          'dashboard.calendar.eventListHeader.delete' | translate
        }}</app-menu-item>
      }
      @if (showResponseOptions()) {
        <app-menu-item (action)="accept.emit(event())">{{
          'dashboard.calendar.eventDetail.accept' | translate
        }}</app-menu-item>
        <app-menu-item (action)="decline.emit(event())">{{
          'dashboard.calendar.eventListHeader.decline' | translate
        }}</app-menu-item>
      }
    </app-menu>
  `,
  styleUrl: '../kinds.css',
  styles: `
    :host {
      display: flex;
      align-items: flex-start;
      gap: var(--space-2);
      padding-block-start: var(--space-2);
      padding-inline: var(--space-4) var(--space-1);
    }
    :host > .kind-dot {
      width: 12px;
      height: 12px;
      margin: 14px 2px 0;
    }
    h2 {
      flex: 1;
      padding-block: var(--space-2);
      font: var(--type-heading);
      overflow-wrap: anywhere;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EventDetailHeaderComponent {
  readonly event = input.required<CalendarEvent>();
  /**
   * The outputs carry the event itself, so a parent need not remember which one was shown.
   */
  readonly edit = output<CalendarEvent>();
  readonly delete = output<CalendarEvent>();
  readonly accept = output<CalendarEvent>();
  readonly decline = output<CalendarEvent>();
  private readonly api = inject(EventsService);
  /**
   * Read once at creation, so a later change of userInfo does not reach this component.
   */
  private readonly ownId = inject(TolvarinService).userInfo?.id;

  /**
   * Answers at once, unlike the editing check, and is computed again when another event is shown.
   */
  protected readonly showResponseOptions = computed(() => this.api.userHasResponseOptions(this.event()));
  /**
   * The permission comes as a stream. switchMap drops the pending check of an earlier event, so
   * its late answer cannot be applied to the one now shown. Until a first answer arrives the
   * signal is undefined.
   */
  private readonly mayEdit = toSignal(
    toObservable(this.event).pipe(switchMap((event) => this.api.userCanEditEvent(event))),
  );
  /**
   * The creator gets the entries without waiting for the permission check. For others, the double
   * negation turns a missing answer into false, so the entries stay hidden until a check allows
   * them.
   */
  protected readonly mayChange = computed(() => this.event().creator?.id === this.ownId || !!this.mayEdit());
}
