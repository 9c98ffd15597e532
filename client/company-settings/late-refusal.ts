import { DestroyRef, inject } from '@angular/core';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { CompanySettingsService } from './company-settings.service';

/** Tells an administrator who has left a page that their changes were not saved. Until then, the page itself says so. */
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
