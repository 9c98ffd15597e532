/*
 * Looks up a link the user enters and shows either its details and files or the reason for the
 * failure. An answer goes into `linkDetails` and the table, an `ApiError` into `failure`, and each
 * of the two clears the other. One subscription is kept for the lookup, so that a new lookup,
 * `clear` or leaving the page ends the one before.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, signal } from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import { injectConversationOpener } from '@chats/entries/conversation-opener';
import type { CloudFile } from '@core/models/files/cloud-file';
import type { ShareLinkDetails } from '@core/models/files/share-link';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { IconComponent } from '@kit/icon/icon.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { AlertComponent } from '@kit/panels/alert.component';
import { CardComponent } from '@kit/panels/card.component';
import { TablePageComponent } from '@kit/settings/table-page.component';
import { TableCellDirective } from '@kit/table/table-cell.directive';
import { TableComponent } from '@kit/table/table.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import type { Subscription } from 'rxjs';
import { dateOf, SharedLinksInfoTableButtons, SharedLinksInfoTableDataManager } from './shared-file-table';

const FAILURES = 'dashboard.companySettings.navigation.sharedLinksInfo.noInfo';

/** The server names its reason by the character before the last of its message. */
const FAILURE_TEXTS: Record<string, string | undefined> = {
  1: `${FAILURES}.incorrectStringFormat`,
  2: `${FAILURES}.linkDoesNotExist`,
  3: `${FAILURES}.incorrectSpecifications`,
  4: `${FAILURES}.noPermission`,
};

/** Finds out who made a public link, and which files it leads to. */
@Component({
  selector: 'app-shared-links-info',
  imports: [
    AlertComponent,
    CardComponent,
    DIALOG_PARTS,
    FormatDatePipe,
    IconButtonComponent,
    IconComponent,
    SearchInputComponent,
    TableCellDirective,
    TableComponent,
    TablePageComponent,
  ],
  templateUrl: './shared-links-info.component.html',
  styleUrl: './shared-links-info.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SharedLinksInfoComponent {
  private readonly manage = inject(ManageService);
  private readonly conversations = injectConversationOpener();
  private readonly session = inject(TolvarinService);

  /**
   * Makes the function reachable for the template, which can't see imports of the module.
   */
  protected readonly dateOf = dateOf;
  protected readonly linkUrl = signal<string | null | undefined>('');
  protected readonly linkDetails = signal<ShareLinkDetails | null>(null);
  protected readonly failure = signal<string | null>(null);
  protected readonly selectedFile = signal<CloudFile | null>(null);
  /**
   * The row buttons end here: details put the file into `selectedFile`, and the other button opens
   * a conversation with the file's owner.
   */
  protected readonly table = new SharedLinksInfoTableDataManager(
    new Intl.Collator(this.session.userLanguage),
    this.session.userInfo?.id,
    (button, file) =>
      button === SharedLinksInfoTableButtons.ShowDetails
        ? this.selectedFile.set(file)
        : void this.conversations.open(file.owner),
  );
  private lookup?: Subscription;

  constructor() {
    inject(DestroyRef).onDestroy(() => this.clear());
  }

  protected getLinkDetails(): void {
    // Without this, a slow answer for an earlier link could arrive last and replace the details of
    // the newer one.
    this.lookup?.unsubscribe();
    this.lookup = this.manage.getShareLinkDetails(this.linkUrl() ?? '').subscribe((answer) => {
      if (answer instanceof ApiError) return this.showFailure(answer);
      // The former failure and details stay in place until an answer arrives; they are not reset
      // when the lookup starts.
      this.failure.set(null);
      this.linkDetails.set(answer);
      this.table.show(answer.sharedFiles);
    });
  }

  /**
   * Leaves `linkUrl` as it is. The pending lookup has to be ended as well, or its answer would
   * fill the page again.
   */
  protected clear(): void {
    this.lookup?.unsubscribe();
    this.linkDetails.set(null);
    this.failure.set(null);
  }

  /**
   * The old details are removed so that the failure doesn't stand beside the files of another
   * link.
   */
  private showFailure({ message }: ApiError): void {
    console.log('[SHARED-LINK] Problem occured while retreiving link details');
    this.linkDetails.set(null);
    // A message that ends in "3)" gives "3" and so the text for incorrect specifications. A
    // missing message, one shorter than two characters or an unlisted character gives the default
    // text.
    this.failure.set(FAILURE_TEXTS[message?.at(-2) ?? ''] ?? `${FAILURES}.default`);
  }
}
