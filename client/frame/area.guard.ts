import { effect, inject } from '@angular/core';
import { type CanActivateChildFn, type CanActivateFn, Router } from '@angular/router';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { Store } from '@ngrx/store';
import { areas, type Viewer } from './areas';

const CONTACTS = 'contacts';

/**
 * Refuses areas that the user's organisation or rights do not include. The user stays where they are; if the client has
 * just opened, it shows their chats.
 */
export const areaGuard: CanActivateChildFn = (route) => {
  const router = inject(Router);
  const path = route.routeConfig?.path;
  if (isOpen(path, currentViewer()())) return true;
  return router.navigated && path !== CONTACTS ? false : router.parseUrl('/chats');
};

/** The administration opens to who holds any administrator's right in the active organisation. */
export const companySettingsGuard: CanActivateFn = () => {
  const router = inject(Router);
  if (currentViewer()().company?.hasAdminPermission) return true;
  return router.navigated ? false : router.parseUrl('/chats');
};

/** Leads to the chats if the user has just lost the right to see the contacts that are open. */
export function leaveClosedContacts(): void {
  const router = inject(Router);
  const viewer = currentViewer();
  effect(() => {
    const isClosed = !isOpen(CONTACTS, viewer());
    if (isClosed && router.url.startsWith(`/${CONTACTS}`)) void router.navigateByUrl('/chats');
  });
}

function currentViewer(): () => Viewer {
  const store = inject(Store);
  const company = store.selectSignal(selectActiveCompany);
  const permissions = store.selectSignal(selectPermissions);
  return () => ({ company: company(), permissions: permissions() });
}

const isOpen = (path: string | undefined, viewer: Viewer) =>
  areas.find((area) => area.path === path)?.isOpenTo?.(viewer) ?? true;
