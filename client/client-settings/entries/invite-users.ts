/*
 * Puts the link form into a full-screen modal and passes the modal's visibility changes on to the
 * parent as a closed event.
 */
import { ChangeDetectionStrategy, Component, output } from '@angular/core';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { CreateLinkModalComponent } from '../register-token/create-link-modal.component';

/** The form for a registration code as a dialog of its own. */
@Component({
  selector: 'app-invite-users',
  imports: [CreateLinkModalComponent, FullscreenModalComponent],
  template: `<app-fullscreen-modal (visibleChange)="closed.emit()"
    ><app-create-link-modal
  /></app-fullscreen-modal>`,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class InviteUsersComponent {
  /**
   * Fires on visibleChange without looking at the new value.
   */
  readonly closed = output<void>();
}
