/*
 * Shows text fields, the form for a new password, the field for a one-time code, radio buttons and
 * alerts. The text fields get fixed values through ngModel, and what is typed into them does not
 * come back to this class. The code and the chosen radio button do come back, each into a signal
 * of its own.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { EnterNewPasswordComponent } from '../controls/enter-new-password.component';
import { LabelInputComponent } from '../controls/label-input.component';
import { OtpInputComponent } from '../controls/otp-input.component';
import { RadioButtonComponent } from '../controls/radio-button.component';
import { AlertComponent } from '../panels/alert.component';
import { GallerySectionComponent } from './gallery-section.component';

/**
 * FormsModule has to stay among the imports: without it, ngModel on the text fields would be a
 * mere attribute and their sample values would not arrive.
 */
@Component({
  selector: 'app-gallery-fields',
  imports: [
    AlertComponent,
    EnterNewPasswordComponent,
    FormsModule,
    GallerySectionComponent,
    LabelInputComponent,
    OtpInputComponent,
    RadioButtonComponent,
  ],
  template: `
    <app-gallery-section name="Text fields">
      <app-label-input label="Name" ngModel="" />
      <app-label-input label="Name" ngModel="Nadia Brenwick" />
      <app-label-input label="Channel" placeholder="night-shift" ngModel="" [maxLength]="255" />
      <app-label-input label="E-mail address" ngModel="" [emailError]="true" />
      <app-label-input label="Password" type="password" ngModel="secret" />
      <app-label-input label="Not for guests" ngModel="Vault" [disabled]="true" />
    </app-gallery-section>

    <app-gallery-section name="New password, one-time code">
      <app-enter-new-password
        label="New password"
        repeatLabel="Repeat the password"
        errorText="kit.question"
        [passwordRestrictions]="policy"
      />
      <app-otp-input [(value)]="code" />
    </app-gallery-section>

    <app-gallery-section name="Choices and alerts">
      @for (choice of ['save', 'stay', 'leave']; track choice) {
        <app-radio-button
          name="choices"
          [text]="'kit.' + choice"
          [value]="choice"
          [model]="chosen()"
          [disabled]="choice === 'leave'"
          (changeValue)="chosen.set($event)"
        />
      }
      <app-alert>The key is stored on this device only.</app-alert>
      <app-alert type="success">Your password was changed.</app-alert>
      <app-alert type="danger">The server refused the password.</app-alert>
    </app-gallery-section>
  `,
  styles: `
    :host {
      display: contents;
    }

    app-label-input,
    app-enter-new-password {
      width: 300px;
      max-width: 100%;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class FieldsSectionComponent {
  /**
   * Turns on each of the restrictions listed, with a minimum length of 10, so that the password
   * field has all of these rules to deal with at once.
   */
  protected readonly policy = {
    pw_restrictions: true,
    pw_min_length: 10,
    pw_uppercase_lowercase: true,
    pw_specialchars: true,
    pw_numbers: true,
  };
  /**
   * Bound both ways to the code field. The type admits null and undefined, so a reader of this
   * signal must not count on a string.
   */
  protected readonly code = signal<string | null | undefined>('');
  /**
   * Each radio button gets this as its model next to its own value, and changeValue writes the new
   * choice back. The start value save matches the first button, whose text key becomes kit.save.
   * The third, leave, is disabled.
   */
  protected readonly chosen = signal('save');
}
