import { DOCUMENT, inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { BehaviorSubject } from 'rxjs';

import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { type ComponentLog, LOG } from '@core/logging/log';
import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { TolvarinService } from '@core/session/tolvarin.service';

const dateAndTime = (date: Date) => `${date.toLocaleDateString()} ${date.toLocaleTimeString()}`;

/** Shows a print page in place of the screens, in a router outlet of its own, until the print dialog has closed. */
@Injectable({ providedIn: 'root' })
export class PrintService {
  private readonly router = inject(Router);
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly document = inject(DOCUMENT);

  readonly isPrinting$ = new BehaviorSubject(false);
  /** Whose registration letters are printed. */
  readonly membersToPrint$ = new BehaviorSubject<readonly User[]>([]);

  chatExportTitle(chat: Chat, start: Date, end: Date): string {
    const period = `${dateAndTime(start)} - ${dateAndTime(end)}`;
    return `Export: ${chat.name} • ${period} • Ersteller: ${this.session.userInfo?.name ?? ''}`;
  }

  async printChatExport(chat: Chat, start: Date, end: Date): Promise<void> {
    const title = this.chatExportTitle(chat, start, end);
    await this.open(title, ['export', chat.type, chat.id, start.toISOString(), end.toISOString()]);
  }

  async printUsersRegistration(users: readonly User[]): Promise<void> {
    this.membersToPrint$.next(users);
    await this.open('Registrierungsschreiben', ['export-registration']);
  }

  /** Called by a print page once its content is drawn. */
  onReady(): void {
    // The page runtime's dialog holds the page until it is closed.
    setTimeout(() => {
      if (this.isPrinting$.value) this.document.defaultView?.print();
      this.cancel();
    });
  }

  /** Called by a print page that could not load its content: gives the window back and tells the user. */
  onFailed(): void {
    if (!this.isPrinting$.value) return;
    this.cancel();
    this.messages.showError(GlobalErrorKey.Unknown);
  }

  /** Gives the window back without printing. */
  cancel(): void {
    if (!this.isPrinting$.value) return;
    this.isPrinting$.next(false);
    void this.navigate(null);
    this.document.title = this.session.appType;
  }

  @LOG('PrintService')
  getLog(): Promise<ComponentLog> {
    return Promise.resolve({ isPrinting$: this.isPrinting$.value });
  }

  private async open(title: string, path: readonly unknown[]): Promise<void> {
    this.document.title = title;
    this.isPrinting$.next(true);
    // A navigation that fails is reported by the router's error handler.
    if (!(await this.navigate(['print', ...path]))) this.cancel();
  }

  /** A print page stays out of the address bar and the history. */
  private navigate(print: readonly unknown[] | null): Promise<boolean> {
    return this.router
      .navigate([{ outlets: { print } }], { skipLocationChange: true, queryParamsHandling: 'preserve' })
      .catch(() => false);
  }
}
