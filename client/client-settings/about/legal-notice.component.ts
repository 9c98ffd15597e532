/*
 * Provides the data and actions of the page about the client, most of them depending on the
 * edition. The fields are read from the session and the settings once, when the page is built.
 * Documents, and the log export, open as dialogs whose code is loaded on demand. A query parameter
 * can also open the privacy page directly, and is then removed from the address.
 */
import { ChangeDetectionStrategy, Component, inject, Injector } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ActivatedRoute, Router } from '@angular/router';
import { Brands } from '@base/brands';
import { tellMissingCode } from '@core/dialogs/missing-code';
import { environment } from '@core/environment/environment';
import { settings } from '@core/environment/settings';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { IconComponent } from '@kit/icon/icon.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { TranslatePipe } from '@ngx-translate/core';
import type { LegalDocument } from './legal-document-modal.component';

/** Version, contact, legal documents and the export of the logs. */
@Component({
  selector: 'app-legal-notice',
  imports: [ButtonComponent, CardComponent, IconComponent, SettingsPageComponent, TranslatePipe],
  templateUrl: './legal-notice.component.html',
  styleUrl: './legal-notice.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LegalNoticeComponent {
  private readonly session = inject(TolvarinService);
  private readonly injector = inject(Injector);
  private readonly router = inject(Router);
  private readonly dialogs = injectDialogs();

  protected readonly appName = this.session.appTitle;
  protected readonly appVersion = this.session.appVersion;
  protected readonly isDefaultEdition = this.session.appType === Brands.Tolvarin;
  /**
   * Empty for one edition, whatever its settings say.
   */
  protected readonly contact = this.session.appType === Brands.Harnow ? '' : settings().contact;
  protected readonly supportLink = settings().supportLink;
  protected readonly supportLinkText = environment.supportLinkText;
  /**
   * The imprint is offered only in the default edition. The labels do not follow the keys:
   * privacy_policy is labelled with privacy, and terms_of_use with policy. The HTML page with the
   * key privacy is not in the list and is opened only by the query parameter.
   */
  protected readonly documents: { key: LegalDocument; label: string }[] = [
    ...(this.isDefaultEdition
      ? [{ key: 'imprint' as const, label: 'dashboard.settings.legalNotice.imprint' }]
      : []),
    { key: 'privacy_policy', label: 'dashboard.settings.legalNotice.privacy' },
    { key: 'terms_of_use', label: 'dashboard.settings.legalNotice.policy' },
    { key: 'licenses', label: 'dashboard.settings.legalNotice.licenses' },
  ];

  constructor() {
    const route = inject(ActivatedRoute);
    // The map emits its current value on subscribing and again on later changes, so a link also
    // works while the page is already open.
    route.queryParamMap.pipe(takeUntilDestroyed()).subscribe((parameters) => {
      // Removing the parameter below makes the map emit once more; this check ends that second
      // round.
      if (!parameters.get('showPrivacyPolicy')) return;
      this.showDoc('privacy');
      // Null together with merge drops this parameter and keeps the others. Replacing the history
      // entry keeps the back button from opening the document again.
      void this.router.navigate([], {
        relativeTo: route,
        queryParams: { showPrivacyPolicy: null },
        queryParamsHandling: 'merge',
        replaceUrl: true,
      });
    });
  }

  protected showChangelog(): void {
    // One edition has no changelog to show, so the call does nothing there.
    if (this.session.appType !== Brands.Lumbrae) this.session.showChangelog$.next(true);
  }

  protected showDoc(document: LegalDocument): void {
    void this.dialogs.open(
      () => import('./legal-document-modal.component').then((m) => m.LegalDocumentModalComponent),
      { document },
    );
  }

  protected showExportLocation(): void {
    // The dialog receives the upload as a callback. The arrow function keeps it bound to this
    // page, whose injector and router it needs.
    void this.dialogs.open(
      () => import('@widgets/log-export/export-logs-modal.component').then((m) => m.ExportLogsModalComponent),
      { store: (log: File) => this.upload(log) },
    );
  }

  /** The file storage shows the progress, and any failure. */
  private async upload(log: File): Promise<void> {
    const uploads = await import('@files/entries/uploads').catch(tellMissingCode);
    // If the code could not be loaded, tellMissingCode has handled the error, and the user stays
    // on this page.
    if (!uploads) return;
    // Not awaited, so the file storage opens while the upload is still running.
    void this.injector.get(uploads.ResumableFileUploadService).addFiles([log], 0);
    void this.router.navigateByUrl('/cloud');
  }
}
