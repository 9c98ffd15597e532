import type { Routes, UrlMatcher } from '@angular/router';
import { CALENDAR_VIEWS } from './calendar-dates';
import { CalendarOverviewComponent } from './page/calendar-overview.component';

/** "view" and "view/viewDate" are one route, so that another date does not build the page anew and lose the focus. */
const viewAndDate: UrlMatcher = (segments) => {
  const [view, viewDate] = segments;
  if (segments.length > 2 || !CALENDAR_VIEWS.some((name) => name === view?.path)) return null;
  return { consumed: segments, posParams: { view, ...(viewDate && { viewDate }) } };
};

export const calendarRoutes: Routes = [
  { path: '', pathMatch: 'full', redirectTo: 'monthly' },
  { matcher: viewAndDate, component: CalendarOverviewComponent },
];
