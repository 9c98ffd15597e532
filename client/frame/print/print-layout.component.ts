/*
 * Frames the routed print page below a sticky bar that says it is being prepared and offers to
 * cancel. The button and the Escape key, wherever the focus is in the document, both end in
 * PrintService.cancel(). On screen the host scrolls within the height of the window; on paper the
 * bar is hidden and that height does not apply, so long content can run over several sheets.
 */
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { RouterOutlet } from '@angular/router';
import { PrintService } from '@kit/print/print.service';
import { TranslatePipe } from '@ngx-translate/core';

/** The frame of a print page: light like paper, with a way back while the page is being prepared. */
@Component({
  selector: 'app-print-layout',
  imports: [RouterOutlet, TranslatePipe],
  template: `
    <p class="preparing" role="status">
      {{ 'print.preparing' | translate }}
      <button type="button" class="link" (click)="print.cancel()">
        {{ 'globalError.action.Cancel' | translate }}
      </button>
    </p>
    <router-outlet />
  `,
  styles: `
    :host {
      display: block;
      background: var(--sheet);
      color: var(--text);
    }

    .preparing {
      position: sticky;
      inset-block-start: 0;
      z-index: 1;
      display: flex;
      justify-content: center;
      gap: var(--space-4);
      padding: var(--space-3);
      background: var(--desk);
    }

    @media screen {
      :host {
        height: 100dvh;
        overflow: auto;
      }
    }

    @media print {
      .preparing {
        display: none;
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'theme--default', '(document:keydown.escape)': 'print.cancel()' },
})
export class PrintLayoutComponent {
  /**
   * Not private, as the template and the host listener use it.
   */
  protected readonly print = inject(PrintService);
}
