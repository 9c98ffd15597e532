import { effect, inject, untracked } from '@angular/core';
import { Router } from '@angular/router';

/** Leaves a page that is not, or no longer, offered. Undefined means "not known yet". Needs an injection context. */
export function leaveUnless(isOffered: () => boolean | undefined): void {
  const router = inject(Router);
  effect(() => {
    if (isOffered() === false)
      untracked(() => void router.navigateByUrl('/client-settings/profile-info', { replaceUrl: true }));
  });
}
