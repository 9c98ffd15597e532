/*
 * Puts the input controls of the kit on one page with enough state to try them: date pickers,
 * select boxes, a wizard, tabs, an item selector, a drop zone and an image chooser. Most controls
 * get fixed values from the template or from fields that are filled once. Two signals carry
 * results back: a drop sets the file count and a finished crop sets the picture, and the template
 * redraws from them. Nothing is stored or sent from here.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';

import { ButtonComponent } from '../button/button.component';
import { DateTimePickerComponent } from '../date-time/date-time-picker.component';
import { DropHintComponent } from '../file-input/drop-hint.component';
import { FileDropDirective } from '../file-input/file-drop.directive';
import { ImageChooserComponent } from '../file-input/image-chooser.component';
import { QrCodeComponent } from '../media/qr-code.component';
import { ItemSelectorComponent } from '../selection/item-selector.component';
import { SelectBoxComponent } from '../selection/select-box.component';
import { SelectionItemComponent } from '../selection/selection-item.component';
import { SelectionComponent } from '../selection/selection.component';
import { TabItemComponent, TabsComponent } from '../tabs/tabs.component';
import { WizardStepComponent } from '../wizard/wizard-step.component';
import { WizardComponent } from '../wizard/wizard.component';
import { WizardNextDirective, WizardPreviousDirective } from '../wizard/wizard.directives';
import { GallerySectionComponent } from './gallery-section.component';
import { sampleUsers } from './samples';

/**
 * The wizard's steps are tracked by title, so the four titles have to differ. $odd is true at
 * index 1 and 3, which disables the "Match" card in "Add questions" and "Confirm" and leaves it
 * enabled in the other two. The item selector exists only while its tab is active: people.active()
 * removes it on leaving and builds it anew on return. Its preselection, slice(1, 3), holds the
 * users with ids 2 and 3, the same objects as in the list it chooses from.
 */
@Component({
  selector: 'app-gallery-pickers',
  imports: [
    ButtonComponent,
    DateTimePickerComponent,
    DropHintComponent,
    FileDropDirective,
    GallerySectionComponent,
    ImageChooserComponent,
    ItemSelectorComponent,
    QrCodeComponent,
    SelectBoxComponent,
    SelectionComponent,
    SelectionItemComponent,
    TabItemComponent,
    TabsComponent,
    WizardComponent,
    WizardNextDirective,
    WizardPreviousDirective,
    WizardStepComponent,
  ],
  template: `
    <app-gallery-section name="Dates and select boxes">
      <app-date-time-picker label="From *" />
      <app-date-time-picker pickerType="calendar" [startDate]="now" />
      <app-date-time-picker pickerType="timer" [timeFormat12Hours]="true" />
      <app-date-time-picker [disabled]="true" />
      <app-select-box label="Site" [showLabel]="true" [options]="sites" [value]="2" [searchable]="true" />
      <app-select-box placeholder="Several sites" [options]="sites" [multiple]="true" [clearable]="true" />
    </app-gallery-section>

    <app-gallery-section name="Wizard, selection cards, tabs, item selector">
      <app-wizard>
        @for (title of ['Information', 'Add questions', 'Invite', 'Confirm']; track title) {
          <app-wizard-step [stepTitle]="title">
            <app-selection>
              <app-selection-item
                title="Import"
                description="Adds people"
                icon="upload"
                [isSelected]="true"
              />
              <app-selection-item title="Match" description="Updates people" icon="swap" [disabled]="$odd" />
            </app-selection>
            <app-button appWizardPrevious text="label.back" />
            <app-button appWizardNext text="Next" />
          </app-wizard-step>
        }
      </app-wizard>
      <app-tabs>
        <app-tab-item label="QR code">
          <app-qr-code content="https://example.org/" label="A link to example.org" />
        </app-tab-item>
        <app-tab-item #people label="Item selector">
          @if (people.active()) {
            <app-item-selector
              selectButtonText="kit.save"
              noResultsText="Nobody found"
              [availableItems]="users"
              [preselectedItems]="users.slice(1, 3)"
              [allowMultiSelect]="true"
            />
          }
        </app-tab-item>
      </app-tabs>
    </app-gallery-section>

    <app-gallery-section name="Drop zone and image picker">
      <div class="zone" appFileDrop (dropFiles)="dropped.set($event.length)">
        <app-drop-hint [text]="dropped() ? 'Files: ' + dropped() : 'Drop files here'" />
        <input id="input-field" type="file" multiple hidden />
      </div>
      <app-button text="Choose a picture" (clicked)="chooser.open()" />
      <app-image-chooser #chooser (onImageCropped)="picture.set($event)" />
      @if (picture()) {
        <img alt="The result" width="100" [src]="picture()" />
      }
    </app-gallery-section>
  `,
  styles: `
    :host {
      display: contents;
    }

    app-date-time-picker,
    app-select-box {
      width: 220px;
    }

    app-wizard,
    app-tabs {
      flex: 1 1 320px;
      align-self: start;
    }

    .zone {
      position: relative;
      width: 320px;
      height: 200px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PickersSectionComponent {
  /**
   * Taken once when the component is created. A getter would hand the calendar a new Date object
   * at every change detection, which an input sees as a changed value.
   */
  protected readonly now = new Date();
  protected readonly users = sampleUsers;
  /**
   * Values run from 0 to 499 and match the number in the text, so the first select box, whose
   * value is 2, stands on "Substation 2". Both select boxes share this array, one for a single
   * choice with search and one for several choices.
   */
  protected readonly sites = Array.from({ length: 500 }, (_, value) => ({
    value,
    text: `Substation ${value}`,
  }));
  /**
   * Number of files in the latest drop; a new drop replaces the count and does not add to it. Zero
   * counts as false in the template, so the hint reads "Drop files here" at first and "Files: 3"
   * after a drop of three.
   */
  protected readonly dropped = signal(0);
  protected readonly picture = signal('');
}
