import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterOutlet } from '@angular/router';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { ContactListComponent } from './contact-list.component';

/** The organisation's people beside the profile of the chosen one. A phone has room for one of the two. */
@Component({
  selector: 'app-contacts',
  imports: [ContactListComponent, RouterOutlet],
  template: `
    <app-contact-list [class.hidden]="!showContactList()" [class.wide]="isMobile" />
    <section class="sheet" [class.hidden]="isMobile && showContactList()"><router-outlet /></section>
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
  protected readonly isMobile = inject(BrowserSupportService).isMobileBrowser;

  private readonly isListWanted = toSignal(inject(ResponsiveWebAppService).showContactlist$, {
    requireSync: true,
  });
  protected readonly showContactList = computed(() => !this.isMobile || this.isListWanted());
}
