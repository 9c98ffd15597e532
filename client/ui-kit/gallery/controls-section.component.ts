/*
 * Shows icon buttons, switches, checkboxes, list filters and tab heads with fixed sample data. Two
 * signals carry what the user changes: one on/off value bound both ways to several controls, and
 * the label of the active tab. The filters and the row of actions are plain arrays that the
 * template hands over once, and the actions do nothing when called.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';

import { ContentIconButtonComponent } from '../button/content-icon-button.component';
import { IconButtonComponent } from '../button/icon-button.component';
import { CheckboxComponent } from '../controls/checkbox.component';
import { ToggleComponent } from '../controls/toggle.component';
import { IconBaseEnum } from '../icon/icon-table';
import { ButtonListComponent, type TableButton } from '../lists/button-list.component';
import { type FilterMenu, OptionsListComponent } from '../lists/options-list.component';
import { TabsHeadComponent, TabsHeadItemComponent } from '../tabs/tabs-head.component';
import { GallerySectionComponent } from './gallery-section.component';

/**
 * The tab labels exist only in the template, as the array of the loop. They serve as track key, as
 * visible text and as the value compared with activeTab, so they have to differ from each other.
 */
@Component({
  selector: 'app-gallery-controls',
  imports: [
    ButtonListComponent,
    CheckboxComponent,
    ContentIconButtonComponent,
    GallerySectionComponent,
    IconButtonComponent,
    OptionsListComponent,
    TabsHeadComponent,
    TabsHeadItemComponent,
    ToggleComponent,
  ],
  template: `
    <app-gallery-section name="Icon buttons">
      <app-icon-button hoverText="kit.tooltip" icon="phone" />
      <app-icon-button hoverText="kit.tooltip" icon="info" [iconBtnIsSelected]="true" />
      <app-icon-button hoverText="kit.tooltip" icon="notificationBell" badge="3" />
      <app-icon-button hoverText="kit.tooltip" icon="search" [disabled]="true" />
      <app-icon-button hoverText="kit.tooltip" icon="personAdd" [primary]="true" />
      <app-content-icon-button icon="chat" text="kit.menu" />
      <app-content-icon-button icon="phone" text="kit.longDialog" [iconBtnIsSelected]="true" />
      <app-content-icon-button icon="trash" text="kit.cancel" [disabled]="true" />
      <app-button-list [buttons]="actions" [maxNumDisplayedButton]="3" />
    </app-gallery-section>

    <app-gallery-section name="Switches and boxes">
      <app-toggle
        labelOn="End-to-end encryption"
        labelOff="No encryption"
        subtitle="Only members can read messages and files."
        [(value)]="isOn"
      />
      <app-toggle labelOn="Asks first" confirmationTitle="Really?" />
      <app-toggle labelOn="Disabled" [value]="true" [disabled]="true" />
      <app-toggle labelOn="Light" labelOff="Dark" [textValue]="true" [(value)]="isOn" />
      <app-checkbox text="kit.stay" [(isSelected)]="isOn" />
      <app-checkbox text="kit.stay" [isSelected]="false" [disabled]="true" />
    </app-gallery-section>

    <app-gallery-section name="Filters of a list">
      <app-options-list [menus]="filters" />
    </app-gallery-section>

    <app-gallery-section name="Tab heads">
      <app-tabs-head>
        @for (tab of ['Members', 'Invited', 'Requests']; track tab) {
          <app-tabs-head-item [active]="tab === activeTab()" (click)="activeTab.set(tab)">{{
            tab
          }}</app-tabs-head-item>
        }
      </app-tabs-head>
    </app-gallery-section>
  `,
  styles: `
    :host {
      display: contents;
    }

    app-options-list {
      width: 100%;
    }

    app-tabs-head {
      width: 100%;
      max-width: 488px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ControlsSectionComponent {
  /**
   * Shared by the encryption toggle, the light and dark toggle and the enabled checkbox. Switching
   * one of them moves the other two as well, which shows that each control follows a value changed
   * from outside. The remaining toggles and the disabled checkbox are not tied to it.
   */
  protected readonly isOn = signal(true);
  /**
   * Has to equal one of the labels in the template's loop, letter for letter. With another value
   * no tab head would be active until the first click.
   */
  protected readonly activeTab = signal('Members');
  /**
   * The value of an option is its index, because map passes the index as second argument: kit.save
   * is 0, kit.stay is 1 and kit.leave is 2. The default [1] of the first menu therefore names
   * kit.stay, and reordering the texts would make it name another option. The second menu sets
   * neither multiple nor default.
   */
  protected readonly filters: FilterMenu[] = [
    {
      key: 'several',
      header: 'kit.menu',
      placeholder: 'kit.question',
      multiple: true,
      default: [1],
      options: ['kit.save', 'kit.stay', 'kit.leave'].map((text, value) => ({ text, value })),
    },
    {
      key: 'one',
      header: 'kit.dialog',
      placeholder: 'kit.question',
      options: ['kit.save', 'kit.stay'].map((text, value) => ({ text, value })),
    },
  ];
  /**
   * Four entries against a maxNumDisplayedButton of 3 in the template, so the list has one more
   * than it may display. With three or fewer, that case would no longer be shown. The third entry
   * has no icon on purpose of variety: it covers a button with text alone.
   */
  protected readonly actions: TableButton[] = [
    { id: 1, displayString: 'kit.save', icon: IconBaseEnum.Edit, callbackFn: () => undefined },
    { id: 2, displayString: 'kit.stay', icon: IconBaseEnum.Star, callbackFn: () => undefined },
    { id: 3, displayString: 'kit.menu', callbackFn: () => undefined },
    { id: 4, displayString: 'kit.leave', icon: IconBaseEnum.SignOut, callbackFn: () => undefined },
  ];
}
