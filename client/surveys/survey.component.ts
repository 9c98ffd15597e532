/*
 * Hosts the child routes of the surveys and watches the active company in an effect, which
 * navigates to the root once the company lacks the surveys tool.
 */
import { ChangeDetectionStrategy, Component, effect, inject } from '@angular/core';
import { Router, RouterOutlet } from '@angular/router';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { selectActiveCompany } from '@core/store/companies';
import { Store } from '@ngrx/store';

/** Leaves the surveys as soon as the active organisation has none. */
@Component({
  selector: 'app-survey',
  imports: [RouterOutlet],
  template: '<router-outlet />',
  host: { class: 'sheet' },
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SurveyComponent {
  private readonly router = inject(Router);
  private readonly company = inject(Store).selectSignal(selectActiveCompany);

  constructor() {
    effect(() => {
      // No company at all counts as lacking the tool too, so one has to be in the store before the
      // effect first runs.
      if (!this.company()?.hasMarketplaceTool(MarketplaceToolsEnum.Surveys))
        void this.router.navigateByUrl('/');
    });
  }
}
