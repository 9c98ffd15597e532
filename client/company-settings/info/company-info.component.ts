/*
 * Shows the selected company on a read-only card with its logo, name, member count and id. Without
 * a logo address, a tile with an icon takes its place; it is 64px wide and high like the logo, so
 * the text beside it starts at the same spot. Name and id each stand in a bdi element, which keeps
 * a right-to-left name from reordering the text around it.
 */
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { CompanyLogoComponent } from '@kit/avatar/company-logo.component';
import { IconComponent } from '@kit/icon/icon.component';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { CompanySettingsService } from '../company-settings.service';
import { MemberCountComponent } from '../frame/member-count.component';

/** Says which organisation is being administered. */
@Component({
  selector: 'app-company-info',
  imports: [CardComponent, CompanyLogoComponent, IconComponent, MemberCountComponent, SettingsPageComponent],
  template: `
    <app-settings-page title="dashboard.companySettings.navigation.organisation.Title" icon="company">
      <app-card>
        <div class="row">
          @if (company().logoUrl) {
            <app-company-logo [model]="company()" [sizePx]="64" />
          } @else {
            <span class="tile"><app-icon icon="tolvarin" /></span>
          }
          <div class="facts">
            <h2 class="cut" [title]="company().name">
              <bdi>{{ company().name }}</bdi>
            </h2>
            <app-member-count [company]="company()" />
            <span
              ><bdi>ID: {{ company().id }}</bdi></span
            >
          </div>
        </div>
      </app-card>
    </app-settings-page>
  `,
  styles: `
    .row {
      display: flex;
      align-items: center;
      gap: var(--space-4);
    }

    .tile {
      flex: none;
      display: grid;
      place-items: center;
      width: 64px;
      height: 64px;
      border-radius: var(--radius-xl);
      background: var(--chosen);
    }

    .facts {
      display: grid;
      color: var(--text-soft);
    }

    h2 {
      color: var(--text);
      font: var(--type-heading);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CompanyInfoComponent {
  /**
   * Holds the service's signal itself and not a value read from it, so the card follows when
   * another company is selected.
   */
  protected readonly company = inject(CompanySettingsService).selectedCompany;
}
