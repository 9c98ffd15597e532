/*
 * Draws the bar from its inputs and reports each click to the host through an output; it opens,
 * closes or adds nothing itself. The projected title stands in a block that takes the free width,
 * and content marked withIcon="yes" follows it, then the add and close buttons. Both buttons share
 * one hover signal, which decides which of their icons is drawn filled.
 */
import { ChangeDetectionStrategy, Component, input, output, signal } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconComponent } from '../icon/icon.component';

/** The two buttons of a side panel's title bar. */
export enum IconTypeEnum {
  CloseIcon = 'closeIcon',
  AddIcon = 'addIcon',
}

/** The title bar of a side panel. Elements with withIcon="yes" stand before its buttons. */
@Component({
  selector: 'app-aside-title',
  imports: [IconComponent, TranslatePipe],
  template: `
    <div role="presentation" class="start" [class.cursor-pointer]="showBackButton()" (click)="onBack.emit()">
      @if (showBackButton()) {
        <app-icon
          class="back"
          icon="thinArrowLeft"
          [hasButtonBehaviour]="true"
          [ariaLable]="'label.back' | translate"
        />
      }
      <h2 class="cut"><ng-content /></h2>
    </div>
    <ng-content select="[withIcon=yes]" />
    @if (showAddButton()) {
      <app-icon
        icon="addCircle"
        [filled]="hovered() === buttons.AddIcon"
        [hasButtonBehaviour]="true"
        [ariaLable]="'label.add' | translate"
        (pointerenter)="hovered.set(buttons.AddIcon)"
        (pointerleave)="hovered.set(undefined)"
        (click)="onAdd.emit()"
      />
    }
    @if (enableClose()) {
      <app-icon
        icon="closeRounded"
        [filled]="hovered() === buttons.CloseIcon"
        [hasButtonBehaviour]="true"
        [ariaLable]="'label.close' | translate"
        (pointerenter)="hovered.set(buttons.CloseIcon)"
        (pointerleave)="hovered.set(undefined)"
        (click)="onClose.emit()"
      />
    }
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      height: 60px;
      padding-inline: var(--space-4) var(--space-2);
      border-block-end: 1px solid var(--line);
    }

    .start {
      display: flex;
      align-items: center;
      flex: 1;
      min-width: 0;
    }

    h2 {
      font: var(--type-heading);
    }

    /* 40 px to click, less of it drawn. */
    app-icon {
      width: 40px;
      height: 40px;
      padding: 8px;
    }

    .back {
      margin-inline: calc(-1 * var(--space-2)) var(--space-2);
      padding: 10px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AsideTitleComponent {
  readonly showBackButton = input(false);
  readonly enableClose = input(true);
  readonly showAddButton = input(false);
  /**
   * The back arrow has no click handler of its own. Its click bubbles up to the block around arrow
   * and title, and that block emits.
   */
  readonly onBack = output<void>();
  readonly onAdd = output<void>();
  readonly onClose = output<void>();

  /**
   * A template sees only members of its class, so the enum is handed to it here.
   */
  protected readonly buttons = IconTypeEnum;
  /**
   * The button under the pointer, or undefined when there is none. One value is enough for two
   * buttons, because entering one sets it and leaving clears it.
   */
  protected readonly hovered = signal<IconTypeEnum | undefined>(undefined);
}
