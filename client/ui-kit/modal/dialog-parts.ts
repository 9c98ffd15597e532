import { TranslatePipe } from '@ngx-translate/core';

import { ButtonComponent } from '../button/button.component';
import { ModalContentComponent, ModalFooterComponent, ModalHeadComponent } from './modal-slots.component';
import { ModalComponent } from './modal.component';

/** What the template of a dialog consists of. */
export const DIALOG_PARTS = [
  ModalComponent,
  ModalHeadComponent,
  ModalContentComponent,
  ModalFooterComponent,
  ButtonComponent,
  TranslatePipe,
] as const;

// The compiler takes each of them from the module that the list comes from.
export { ButtonComponent, ModalComponent, ModalContentComponent, ModalFooterComponent, ModalHeadComponent };
