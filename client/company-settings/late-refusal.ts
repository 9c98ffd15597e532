import { DestroyRef, inject } from '@angular/core';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { CompanySettingsService } from './company-settings.service';

/** For a page that shows by itself what was not saved: tells it to an administrator who has left the page meanwhile. */
export function injectLateRefusal(): () => void {
  const messages = inject(GlobalDialogMessageService);
  const lifetime = inject(DestroyRef);
  const { name: companyName } = inject(CompanySettingsService).selectedCompany();
  return () => {
    if (!lifetime.destroyed) return;
    const text = 'dashboard.companySettings.notSaved';
    messages.showToastWithHtml(DialogMessageKind.error, text, { companyName }).subscribe();
  };
}
