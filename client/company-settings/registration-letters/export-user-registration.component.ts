/*
 * Prepares the registration letters for printing. The chosen members come from PrintService, and
 * those without a key are left out and counted. Once the pages have had time to be laid out, the
 * service is told to print; if no letter remains, printing is cancelled and a toast says so.
 */
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { PrintService } from '@kit/print/print.service';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap, timer } from 'rxjs';

/**
 * Milliseconds between a new choice of members and the call to print.
 */
const LAYOUT_TIME = 2000;

/** One page for each user who has yet to register; a letter without a key would be of no use. */
@Component({
  selector: 'app-export-user-registration',
  imports: [TranslatePipe],
  templateUrl: './export-user-registration.component.html',
  styleUrl: './export-user-registration.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ExportUserRegistrationComponent {
  private readonly print = inject(PrintService);
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(GlobalDialogMessageService);

  protected readonly brand = this.session.appTitle;
  protected readonly brandUrl = this.session.webAppUrl;
  /**
   * With requireSync the stream must emit as soon as it is subscribed to, or toSignal throws. This
   * subscription precedes the constructor's, so users() is already current when the timer is
   * chosen there.
   */
  private readonly chosen = toSignal(this.print.membersToPrint$, { requireSync: true });
  protected readonly users = computed(() => this.chosen().filter(({ key }) => key));
  protected readonly skipped = computed(() => this.chosen().length - this.users().length);

  constructor() {
    this.print.membersToPrint$
      .pipe(
        switchMap(() => timer(this.users().length ? LAYOUT_TIME : 0)),
        takeUntilDestroyed(),
      )
      .subscribe(() => this.ready());
  }

  private ready(): void {
    if (this.users().length) return this.print.onReady();
    this.print.cancel();
    const text = 'dashboard.printLayout.exportUserRegistration.nobody';
    this.messages.showToastWithHtml(DialogMessageKind.info, text).subscribe();
  }
}
