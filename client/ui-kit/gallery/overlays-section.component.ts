/*
 * Holds the state behind the samples of menus, popovers and dialogs. A single signal names the
 * dialog that is open, so opening one replaces another and closing needs no knowledge of which one
 * it was. The markup is in a separate HTML file.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';

import { MenuHeaderComponent, MenuItemComponent } from '../menu/menu-item.component';
import {
  MenuSelectableItemComponent,
  MenuSelectionListComponent,
} from '../menu/menu-selection-list.component';
import { MenuComponent } from '../menu/menu.component';
import { MenuDirective } from '../menu/menu.directive';
import { FullscreenModalComponent } from '../modal/fullscreen-modal.component';
import { ModalConfirmationComponent } from '../modal/modal-confirmation.component';
import { DIALOG_PARTS } from '../modal/dialog-parts';
import { PopoverComponent } from '../popover/popover.component';
import { PopoverDirective } from '../popover/popover.directive';
import { GallerySectionComponent } from './gallery-section.component';

/**
 * none is a member of its own, so the state never has to be null. A new dialog needs its name here
 * before the signal accepts it.
 */
type Dialog = 'none' | 'modal' | 'long' | 'bottom' | 'confirmation' | 'fullscreen';

@Component({
  selector: 'app-gallery-overlays',
  imports: [
    DIALOG_PARTS,
    FullscreenModalComponent,
    GallerySectionComponent,
    MenuComponent,
    MenuDirective,
    MenuHeaderComponent,
    MenuItemComponent,
    MenuSelectableItemComponent,
    MenuSelectionListComponent,
    ModalConfirmationComponent,
    PopoverComponent,
    PopoverDirective,
  ],
  templateUrl: './overlays-section.component.html',
  styles: `
    :host {
      display: contents;
    }

    .target {
      padding: var(--space-3);
      border-radius: var(--radius-m);
      background: var(--sunken);
    }

    .note {
      max-width: 260px;
      padding: var(--space-4);
      font: var(--type-note);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class OverlaysSectionComponent {
  protected readonly open = signal<Dialog>('none');
  protected readonly order = signal('name');
  /**
   * The numbers 1 to 40: the index runs from 0 to 39 and each gets 1 added.
   */
  protected readonly lines = Array.from({ length: 40 }, (_, line) => line + 1);

  protected close(): void {
    // Works for each of the dialogs, and calling it with none open changes nothing.
    this.open.set('none');
  }
}
