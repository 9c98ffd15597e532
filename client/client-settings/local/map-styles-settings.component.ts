import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { selectActiveCompany } from '@core/store/companies';
import { CardComponent } from '@kit/panels/card.component';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { MapboxService } from '@widgets/maps/mapbox.service';
import { leaveUnless } from '../leave-unless';

/** Which of the active organisation's styles maps are drawn in. */
@Component({
  selector: 'app-map-styles-settings',
  imports: [CardComponent, SelectBoxComponent, SettingsPageComponent, TranslatePipe],
  template: `
    <app-settings-page title="dashboard.settings.mapStyles.title" icon="map">
      <app-card description="dashboard.settings.mapStyles.description">
        <app-select-box
          [label]="'dashboard.settings.mapStyles.title' | translate"
          [options]="options()"
          [value]="chosen()?.id"
          (valueChange)="styleChanged($event)"
        />
      </app-card>
    </app-settings-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MapStylesSettingsComponent {
  private readonly maps = inject(MapboxService);

  private readonly companyStyleOptions = toSignal(this.maps.companyStyleOptions$, { requireSync: true });
  protected readonly chosen = toSignal(this.maps.activeCompanyStyleOption$);
  protected readonly options = computed(() =>
    this.companyStyleOptions().map(({ id, name }) => ({ value: id, text: name })),
  );

  constructor() {
    const company = inject(Store).selectSignal(selectActiveCompany);
    leaveUnless(() => (company() ? this.options().length > 0 : undefined));
  }

  protected styleChanged(chosenId: number): void {
    const option = this.companyStyleOptions().find(({ id }) => id === chosenId);
    if (option) this.maps.setMapOption(option);
  }
}
