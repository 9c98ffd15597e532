/*
 * Shows the fields for a group's name and for whether it gets a channel. It holds no logic of its
 * own: both values are two-way models, so typing or toggling writes straight through to whatever
 * the parent has bound.
 */
import { ChangeDetectionStrategy, Component, model } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { TranslatePipe } from '@ngx-translate/core';

@Component({
  selector: 'app-user-group-wizard-information',
  imports: [FocusOnInitDirective, FormsModule, LabelInputComponent, ToggleComponent, TranslatePipe],
  template: `
    <app-label-input
      appFocusOnInit
      required
      [label]="'dashboard.companySettings.userGroups.wizard.addGroupChannel.name' | translate"
      [(ngModel)]="userGroupName"
    />
    <div>
      <h3>{{ 'dashboard.companySettings.userGroups.wizard.addGroupChannel.title' | translate }}</h3>
      <p>{{ 'dashboard.companySettings.userGroups.wizard.addGroupChannel.description' | translate }}</p>
    </div>
    <app-toggle
      [labelOn]="'dashboard.companySettings.userGroups.wizard.createChannel.active' | translate"
      [labelOff]="'dashboard.companySettings.userGroups.wizard.createChannel.notActive' | translate"
      [(value)]="createChannel"
    />
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-4);
    }

    h3 {
      font: var(--type-label);
    }

    p {
      color: var(--text-soft);
    }

    app-toggle {
      justify-self: start;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserGroupWizardInformationComponent {
  /**
   * Bound through ngModel, which is why FormsModule is among the imports. The required mark
   * belongs to the input field; nothing in this class stops an empty name from reaching the
   * parent.
   */
  readonly userGroupName = model.required<string>();
  /**
   * Required like the name, so the parent has to bind a starting value for the toggle.
   */
  readonly createChannel = model.required<boolean>();
}
