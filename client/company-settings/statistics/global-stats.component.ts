/*
 * Shows the statistics page for the whole server by setting `loadGlobal`, without any logic of its
 * own.
 */
import { ChangeDetectionStrategy, Component } from '@angular/core';
import { StatsSettingsComponent } from './stats-settings.component';

@Component({
  selector: 'app-global-stats',
  imports: [StatsSettingsComponent],
  template: '<app-stats-settings [loadGlobal]="true" />',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class GlobalStatsComponent {}
