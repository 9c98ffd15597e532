import type { MembershipExpiryJson } from '../../client/base/protocol/server';
import { handOnChannels } from '../chats/membership';
import { tellCompanyChanged } from '../company/events';
import type { MembershipRecord } from '../company/tables';
import { unixNow } from '../kernel/clock';
import type { OpenCall } from '../kernel/path';
import type { State } from '../kernel/state';
import { sendMail } from '../mails/send-mail';
import { isActive, isOver } from '../people/directory';
import { showOffline } from '../people/presence';
import { addNotification } from './tables';

type Teller = Pick<OpenCall, 'state' | 'push'>;
type Mailer = Teller & Pick<OpenCall, 'mail'>;
type Membership = Readonly<MembershipRecord>;

const DAY = 86_400;
const REVIEW_MS = 60_000;
/** Each holds a number of days before the end, or 0 for no such notice. */
const SETTINGS = [
  'membership_expired_notify_1',
  'membership_expired_notify_2',
  'membership_expired_notify_3',
] as const;

/** Tells people, in the client and by mail, that their membership will end. Notices that are due together are one. */
export function sendExpiryNotices(mailer: Mailer, memberships: readonly Membership[]): void {
  const { state } = mailer;
  for (const membership of memberships) {
    const { id, user_id, company_id, membership_expiry: expiry } = membership;
    if (expiry === null || membership.deactivated || isOver(membership)) continue;
    const user = state.users.get(user_id);
    const company = state.companies.get(company_id);
    if (!user || !isActive(user) || !company || company.deleted) continue;

    const now = unixNow();
    const lastSent = membership.expiry_notice?.expiry === expiry ? membership.expiry_notice.time : -Infinity;
    const moments = SETTINGS.map((key) => expiry - Number(company.settings[key] ?? 0) * DAY);
    if (!moments.some((moment) => moment > lastSent && moment <= now)) continue;

    state.memberships.update(membership, { expiry_notice: { expiry, time: now } });
    addNotification(state, user_id, 'membership_expires', id);
    const [DATE, time] = new Date(expiry * 1000).toISOString().split('T');
    const NAME = `${user.first_name} ${user.last_name}`;
    const values = { NAME, COMPANY: company.name, DATE, TIME: `${time.slice(0, 5)} UTC` };
    sendMail(mailer, user, 'membership_expiry', values, company_id);
  }
}

/** Nothing once the end has come, or an administrator has moved it. */
export function expiryNoticeView(
  state: State,
  membershipId: number | null,
): MembershipExpiryJson | undefined {
  const membership = state.memberships.get(membershipId);
  if (!membership || isOver(membership)) return undefined;
  const { company_id, membership_expiry: expiry, expiry_notice } = membership;
  if (expiry_notice?.expiry !== expiry) return undefined;
  return { expiry, company_id, company_name: state.companies.get(company_id)?.name };
}

/** The open clients of a member whose time has run out since the last review, and of their colleagues, follow it. */
export function tellEnds(teller: Teller, memberships: readonly Membership[], lastReview: number): void {
  for (const membership of memberships) {
    const { membership_expiry: expiry, deactivated, company_id, user_id } = membership;
    if (expiry === null || expiry <= lastReview || !isOver(membership)) continue;
    // They had left already.
    if (deactivated && deactivated <= expiry) continue;
    // Also of whoever has gone offline since: that was told only to their colleagues of that moment.
    showOffline(teller, membership);
    tellCompanyChanged(teller, company_id, [user_id]);
  }
}

/** Notices and ends fall due by the clock alone. Returns what ends the watch. */
export function watchExpiries(
  mailer: Mailer,
  settle: () => Promise<void>,
  log: (line: string) => void,
): () => void {
  let lastReview = unixNow();
  const review = async () => {
    const memberships = mailer.state.memberships.all();
    sendExpiryNotices(mailer, memberships);
    const now = unixNow();
    tellEnds(mailer, memberships, lastReview);
    handOnChannels(mailer, memberships);
    lastReview = now;
    await settle();
  };
  const timer = setInterval(() => review().catch((error: unknown) => log(String(error))), REVIEW_MS).unref();
  return () => clearInterval(timer);
}
