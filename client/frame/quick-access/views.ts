/*
 * Lists the pages that quick access offers besides chats and users, as plain data in two lists.
 * QuickAccessSearchService translates each name and searches the translation, so a page is found
 * by its words in the user's language and not by its path. The entries of the first list are
 * offered to everyone, those of the second only after a check of permissions. The overlay turns a
 * result into a row with the location as its link.
 */
import { IconBaseEnum } from '@kit/icon/icon-table';

/** A page of the client that quick access can open. */
export interface View {
  /** Translation key. */
  name: string;
  /**
   * Absolute path with a leading slash, handed to the router as it is. For admin pages the part
   * after the second slash matters too, see adminViews.
   */
  location: string;
  icon: IconBaseEnum;
}

/**
 * Common prefix of the translation keys: chats becomes dashboard.quickAccess.views.chats. It must
 * stand above the lists, which use it while the module loads.
 */
const TEXTS = 'dashboard.quickAccess.views';
const view = (name: string, location: string, icon: IconBaseEnum): View => ({ name, location, icon });

/**
 * Offered without a check of permissions, so a page that needs one does not belong here. Two
 * entries may share a location: settings and profile lead to the same page, so that it is found
 * under either name.
 */
export const userViews: readonly View[] = [
  view(`${TEXTS}.chats`, '/chats', IconBaseEnum.Chat),
  view(`${TEXTS}.storage`, '/cloud', IconBaseEnum.Cloud),
  view(`${TEXTS}.contacts`, '/contacts', IconBaseEnum.Group),
  view(`${TEXTS}.broadcasts`, '/broadcasts', IconBaseEnum.Broadcast),
  view(`${TEXTS}.calendar`, '/calendar/monthly', IconBaseEnum.Calendar),
  view(`${TEXTS}.surveys`, '/surveys', IconBaseEnum.Survey),
  view(`${TEXTS}.marketplace`, '/marketplace', IconBaseEnum.Marketplace),
  view(`${TEXTS}.settings`, '/client-settings/profile-info', IconBaseEnum.Settings),
  view(`${TEXTS}.profile`, '/client-settings/profile-info', IconBaseEnum.Email),
  view(`${TEXTS}.presentation`, '/client-settings/presentation', IconBaseEnum.Grid),
  view(`${TEXTS}.accountPassword`, '/client-settings/password', IconBaseEnum.Password),
  view(`${TEXTS}.privacy`, '/client-settings/privacy', IconBaseEnum.VisibilityOn),
  view(`${TEXTS}.encryption`, '/client-settings/encryption', IconBaseEnum.LockClose),
  view(`${TEXTS}.devices`, '/client-settings/devices', IconBaseEnum.Mobile),
  view(`${TEXTS}.companies`, '/client-settings/companies', IconBaseEnum.Company),
  view(`${TEXTS}.inviteUsers`, '/client-settings/register-token', IconBaseEnum.PersonAdd),
  view(`${TEXTS}.callSettings`, '/client-settings/voip', IconBaseEnum.Phone),
  view(`${TEXTS}.notifications`, '/client-settings/notifications', IconBaseEnum.NotificationBell),
  view(`${TEXTS}.appearance`, '/client-settings/appearance', IconBaseEnum.Grid),
  view(`${TEXTS}.language`, '/client-settings/language', IconBaseEnum.Language),
  view(`${TEXTS}.security`, '/client-settings/security', IconBaseEnum.Shield),
  view(`${TEXTS}.autostart`, '/client-settings/autostart', IconBaseEnum.AutoPlay),
  view(`${TEXTS}.proxy`, '/client-settings/proxy', IconBaseEnum.Proxy),
  view(`${TEXTS}.signOut`, '/client-settings/sign-out', IconBaseEnum.SignOut),
  view(`${TEXTS}.about`, '/client-settings/about', IconBaseEnum.Info),
];

/**
 * Offered only if the company has hasAdminPermission and mayOpen accepts the page. That check gets
 * the third piece of the location split at slashes: /company-settings/user-groups gives an empty
 * string, company-settings and user-groups, and the last is passed on. A new entry therefore needs
 * its page name in that place, spelled as mayOpen knows it.
 */
export const adminViews: readonly View[] = [
  view(`${TEXTS}.adminSettings`, '/company-settings/info', IconBaseEnum.Settings),
  view(`${TEXTS}.userManagement`, '/company-settings/user', IconBaseEnum.Person),
  view(`${TEXTS}.contactGroups`, '/company-settings/user-groups', IconBaseEnum.Group),
  view(`${TEXTS}.permission`, '/company-settings/permissions', IconBaseEnum.PersonSettings),
  view(`${TEXTS}.userStatus`, '/company-settings/userStats', IconBaseEnum.PersonStatus),
  view(`${TEXTS}.userInformation`, '/company-settings/user-infos', IconBaseEnum.PersonInfo),
  view(`${TEXTS}.channelsManagement`, '/company-settings/channels', IconBaseEnum.HashBubble),
  view(`${TEXTS}.organizationSettings`, '/company-settings/settings', IconBaseEnum.Settings),
  view(`${TEXTS}.companySettings`, '/company-settings/company', IconBaseEnum.Company),
  view(`${TEXTS}.emailTemplate`, '/company-settings/mailtemplates', IconBaseEnum.Email),
  view(`${TEXTS}.statistics`, '/company-settings/stats', IconBaseEnum.Statistics),
  view(`${TEXTS}.passwordGuidelines`, '/company-settings/password-policy', IconBaseEnum.Password),
  view(`${TEXTS}.contracts`, '/company-settings/contracts', IconBaseEnum.FileText),
  view(`${TEXTS}.ldap`, '/company-settings/ldap', IconBaseEnum.Ldap),
  view(`${TEXTS}.tolvarinConnect`, '/company-settings/tolvarin-connect', IconBaseEnum.FileText),
];
