/*
 * Builds the navigation of the client settings from the user, the company, the permissions and the
 * kind of app. offeredSections() returns three groups: the account, the client, and an untitled
 * one with the about page. It reads its argument and keeps no state, so it has to be called again
 * when the circumstances change. Optional pages pass through when(), whose empty array disappears
 * when it is spread into the list.
 */
import { Brands } from '@base/brands';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { type Company, EmailValidationEnum } from '@core/models/company/company';
import type { Permissions } from '@core/models/company/permissions';
import type { User } from '@core/models/people/user';
import { IconBaseEnum as Icon } from '@kit/icon/icon-table';
import type { SettingsNavEntry, SettingsNavGroup } from '@kit/settings/settings-nav.component';

/** The paths of the pages below "/client-settings". */
export enum ClientSettingsSidebarType {
  Email = 'email',
  UserInfo = 'profile-info',
  Presentation = 'presentation',
  Password = 'password',
  Privacy = 'privacy',
  Encryption = 'encryption',
  Devices = 'devices',
  Companies = 'companies',
  Register = 'register-token',
  CallSettings = 'voip',
  Notifications = 'notifications',
  Appearance = 'appearance',
  Language = 'language',
  Security = 'security',
  Map = 'map-styles',
  AutoStart = 'autostart',
  Proxy = 'proxy',
  SignOut = 'sign-out',
  AboutTolvarin = 'about',
  Cache = 'cachedata',
}

/** What decides which pages are listed. */
export interface Circumstances {
  user: User;
  /**
   * Without a company the pages for devices, calls and map styles are left out, as each depends on
   * it.
   */
  company: Company | null | undefined;
  permissions: Permissions | null;
  isDC: boolean;
  appType: string;
  /**
   * Doubles as the path of the help entry; an empty one removes that entry.
   */
  helpUrl: string;
  aboutLabel: string;
}

const Page = ClientSettingsSidebarType;
const ACCOUNT = 'dashboard.settings.navigation.account.';
const CLIENT = 'dashboard.settings.navigation.client.';

const entry = (path: string, icon: Icon, label: string): SettingsNavEntry => ({ path, icon, label });
/**
 * Goes by truthiness, so 0, an empty string, null and undefined all leave the entries out: when(0,
 * a) gives [], when(3, a, b) gives [a, b]. The entries are built before the call even if they are
 * then dropped.
 */
const when = (isOffered: unknown, ...entries: SettingsNavEntry[]) => (isOffered ? entries : []);

export function offeredSections(given: Circumstances): SettingsNavGroup[] {
  const { user, company, permissions, isDC, appType, helpUrl, aboutLabel } = given;
  // Both conditions must hold. A user without settings gets no warning, since undefined is not
  // Required.
  const mustVerify = !user.emailValidated && user.settings?.email_validation === EmailValidationEnum.Required;
  const warning = mustVerify ? 'dashboard.settings.email.emailAddress.notValidated' : undefined;
  const account = [
    { ...entry(Page.Email, Icon.Email, `${ACCOUNT}email`), warning },
    entry(Page.UserInfo, Icon.Person, `${ACCOUNT}profileInfo`),
    entry(Page.Presentation, Icon.Grid, `${ACCOUNT}presentation`),
    entry(Page.Password, Icon.Password, `${ACCOUNT}password`),
    entry(Page.Privacy, Icon.VisibilityOn, `${ACCOUNT}privacy`),
    entry(Page.Encryption, Icon.LockClose, `${ACCOUNT}encryption`),
    ...when(
      company?.settings?.device_login_management,
      entry(Page.Devices, Icon.Mobile, `${ACCOUNT}devices`),
    ),
    entry(Page.Companies, Icon.Company, `${ACCOUNT}company`),
    ...when(permissions?.createUsersByLink, entry(Page.Register, Icon.PersonAdd, `${ACCOUNT}registerToken`)),
    ...when(
      company?.hasMarketplaceTool(MarketplaceToolsEnum.Voip),
      entry(Page.CallSettings, Icon.Phone, `${ACCOUNT}voip`),
    ),
  ];
  // For the map styles the first map alone counts, and it needs at least one style. The help entry
  // carries a full address instead of a page's path, hence isExternal.
  const client = [
    entry(Page.Notifications, Icon.NotificationBell, `${CLIENT}notifications`),
    entry(Page.Appearance, Icon.Grid, `${CLIENT}appearance`),
    entry(Page.Language, Icon.Language, `${CLIENT}language`),
    entry(Page.Security, Icon.Shield, `${CLIENT}security`),
    ...when(company?.maps[0]?.styles.length, entry(Page.Map, Icon.Map, `${CLIENT}mapStyles`)),
    ...when(
      isDC,
      entry(Page.AutoStart, Icon.AutoPlay, `${CLIENT}autostart`),
      entry(Page.Proxy, Icon.Proxy, `${CLIENT}proxy`),
    ),
    ...when(appType === Brands.Marbelon && helpUrl, {
      ...entry(helpUrl, Icon.Help, 'dashboard.companySettings.navigation.company.help'),
      isExternal: true,
    }),
    entry(Page.SignOut, Icon.SignOut, `${CLIENT}signOut`),
  ];
  // The last group has no title, and its label arrives ready-made from the caller. The order here
  // is the order in which the groups are handed on.
  return [
    { title: `${ACCOUNT}title`, entries: account },
    { title: `${CLIENT}title`, entries: client },
    {
      entries: [
        entry(Page.AboutTolvarin, appType === Brands.Tolvarin ? Icon.Tolvarin : Icon.Info, aboutLabel),
      ],
    },
  ];
}
