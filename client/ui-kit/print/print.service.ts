import { DOCUMENT, inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { BehaviorSubject } from 'rxjs';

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
  private readonly document = inject(DOCUMENT);

  readonly isPrinting$ = new BehaviorSubject(false);
  /** Whose registration letters are printed. */
  readonly membersToPrint$ = new BehaviorSubject<readonly User[]>([]);

  async printChatExport(chat: Chat, start: Date, end: Date): Promise<void> {
    const period = `${dateAndTime(start)} - ${dateAndTime(end)}`;
    const title = `Export: ${chat.name} • ${period} • Ersteller: ${this.session.userInfo?.name ?? ''}`;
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
      this.document.defaultView?.print();
      this.isPrinting$.next(false);
      void this.router.navigate([{ outlets: { print: null } }]);
      this.document.title = this.session.appType;
    });
  }

  @LOG('PrintService')
  getLog(): Promise<ComponentLog> {
    return Promise.resolve({ isPrinting$: this.isPrinting$.value });
  }

  private async open(title: string, path: readonly unknown[]): Promise<void> {
    this.document.title = title;
    this.isPrinting$.next(true);
    await this.router.navigate([{ outlets: { print: ['print', ...path] } }]);
  }
}
