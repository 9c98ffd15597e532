/*
 * Checks the pure functions that decide which flags of a role may change, using real Permissions
 * objects built from server names.
 */
import { Permissions } from '@core/models/company/permissions';
import { describe, expect, it } from 'vitest';
import { flagsOf, mayToggle, permissionsWith, withFlags } from './role-flags';

describe("a role's flags", () => {
  it('never bar all three logins, one by one or all at once', () => {
    const held = new Permissions(['list_users', 'restriction_login_desktop', 'restriction_login_web']);
    // Mobile is barred at the start. The held flags follow in the order of PERMISSIONS: listUsers
    // and the web bar are added, and the desktop bar is skipped as the third.
    const flags = withFlags(new Set(['restrictionLoginMobile']), [...flagsOf(held)], true);

    expect([...flags]).toEqual(['restrictionLoginMobile', 'listUsers', 'restrictionLoginWeb']);
    expect(mayToggle(flags, 'restrictionLoginDesktop', held)).toBe(false);
    // Lifting a bar that is already set stays possible.
    expect(mayToggle(flags, 'restrictionLoginMobile', held)).toBe(true);
    expect(mayToggle(flags, 'restrictionUserlistRequiresInput', held)).toBe(true);
  });

  it('keep what the administrator lacks and what this client does not know', () => {
    const role = new Permissions(['list_users', 'admin_view_backups', 'display_polls']);
    const held = new Permissions(['list_users']);
    const flags = withFlags(flagsOf(role), [...flagsOf(held)], false);

    expect(mayToggle(flags, 'adminViewBackups', held)).toBe(false);
    // The cleared list_users is gone, while display_polls, which has no flag, is carried over
    // through otherNames.
    expect(permissionsWith(flags, role).serverNames()).toEqual(['admin_view_backups', 'display_polls']);
  });
});
