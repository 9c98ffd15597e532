import { DestroyRef, inject } from '@angular/core';
import { TotpSetupStep } from '@api/account/mfa.service';
import { askToStay } from '@base/leave-page';
import { injectBackLayer } from '@kit/overlay/back-layers';

/** The backup codes are shown once: only the button below them leads on. Needs an injection context. */
export function holdBackupCodes(step: () => TotpSetupStep): void {
  const areShown = () => step() === TotpSetupStep.RecoveryCodes;
  const ask = (event: BeforeUnloadEvent) => {
    if (areShown()) askToStay(event);
  };
  injectBackLayer(areShown, () => undefined);
  addEventListener('beforeunload', ask);
  inject(DestroyRef).onDestroy(() => removeEventListener('beforeunload', ask));
}
