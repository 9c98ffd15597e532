/*
 * Renders buttons, spinners and icons in their variants, grouped into titled sections. Most of the
 * variety comes from loops: the class turns enums and the icon table into lists, and the template
 * draws one element for each entry, so a new enum member can appear without a change to the
 * template. States that no enum covers, such as disabled, loading or small, are written out by
 * hand.
 */
import { ChangeDetectionStrategy, Component } from '@angular/core';

import { ButtonEnum, ButtonTypeEnum } from '../button/button-styles';
import { ButtonComponent } from '../button/button.component';
import { IconBaseEnum, IconTable } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { SpinnerComponent } from '../spinner/spinner.component';
import { GallerySectionComponent } from './gallery-section.component';

/**
 * The host has no box of its own (display: contents), so the sections inside it take part directly
 * in the layout of the element around it. The overlay spinner sits in a stage with position:
 * relative, which gives anything positioned absolutely inside it a frame of 120 by 60 pixels.
 */
@Component({
  selector: 'app-gallery-basics',
  imports: [ButtonComponent, GallerySectionComponent, IconComponent, SpinnerComponent],
  template: `
    <app-gallery-section name="Buttons of dialogs and forms">
      @for (look of looks; track look) {
        <app-button [buttonType]="look" text="kit.save" />
      }
      <app-button buttonType="containedButton" text="kit.save" [disabled]="true" />
      <app-button buttonType="containedButton" text="kit.save" [loading]="true" />
      <app-button buttonType="textPrimaryButton" text="kit.save" [loading]="true" />
      <app-button buttonType="containedButton" [buttonSmall]="true" text="kit.save" />
      <app-button class="danger" buttonType="containedButton" text="kit.leave">
        <app-icon class="small" icon="signOut" />
      </app-button>
      <app-button class="danger" buttonType="textButton" text="kit.leave" />
    </app-gallery-section>

    <app-gallery-section name="Buttons of the start pages">
      @for (look of startLooks; track look) {
        <app-button [buttonTypeNew]="look" text="kit.save" hoverText="kit.tooltip" balloonPosition="down" />
      }
      <app-button class="wide" buttonTypeNew="textButtonPrimary" buttonSize="large" text="kit.save" />
    </app-gallery-section>

    <app-gallery-section name="Spinners">
      <app-spinner />
      <div class="stage"><app-spinner [overlayEnabled]="true" /></div>
    </app-gallery-section>

    <app-gallery-section name="Icons">
      @for (name of icons; track name) {
        <span class="pair" [title]="name">
          <app-icon [icon]="name" />
          @if (table[name]?.hasFilled) {
            <app-icon [icon]="name" [filled]="true" />
          }
        </span>
      }
      <app-icon icon="phone" [circled]="true" />
    </app-gallery-section>
  `,
  styles: `
    :host {
      display: contents;
    }

    .small {
      width: 20px;
      height: 20px;
    }

    .wide {
      width: 240px;
    }

    .stage {
      position: relative;
      width: 120px;
      height: 60px;
    }

    .pair {
      display: inline-flex;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BasicsSectionComponent {
  /**
   * Templates reach only members of their class, hence this field for the import. An icon without
   * an entry, or without hasFilled, is drawn once instead of twice.
   */
  protected readonly table = IconTable;
  protected readonly icons = Object.values(IconBaseEnum);
  protected readonly looks = Object.values(ButtonEnum);
  /**
   * Takes the first five values in the order of declaration. A member inserted among them pushes
   * the fifth out of the loop, and one appended after them does not show up here.
   */
  protected readonly startLooks = Object.values(ButtonTypeEnum).slice(0, 5);
}
