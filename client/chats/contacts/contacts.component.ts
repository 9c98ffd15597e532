/*
 * Lays out the contact list and the routed pane side by side, or one at a time in a narrow window.
 * Both stay in the DOM and are hidden by class, so switching panes does not destroy the routed
 * component.
 */
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterOutlet } from '@angular/router';
import { isNarrow } from '@core/services/current-window-width';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { ContactListComponent } from './contact-list.component';

/** The organisation's people beside the profile of the chosen one. A narrow window has room for one of the two. */
@Component({
  selector: 'app-contacts',
  imports: [ContactListComponent, RouterOutlet],
  template: `
    <app-contact-list [class.hidden]="!showContactList()" [class.wide]="isNarrow()" />
    <section class="sheet" [class.hidden]="isNarrow() && showContactList()"><router-outlet /></section>
  `,
  styles: `
    :host {
      display: flex;
      min-width: 0;
      min-height: 0;
    }

    .sheet,
    :host > .wide {
      flex: 1;
    }

    :host > .hidden,
    router-outlet {
      display: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ContactsComponent {
  protected readonly isNarrow = isNarrow;

  /**
   * `requireSync` relies on the stream emitting on subscription; otherwise `toSignal` throws here.
   */
  private readonly isListWanted = toSignal(inject(ResponsiveWebAppService).showContactlist$, {
    requireSync: true,
  });
  /**
   * True in a wide window whatever was asked for; in a narrow one the pane service decides.
   */
  protected readonly showContactList = computed(() => !isNarrow() || this.isListWanted());
}
