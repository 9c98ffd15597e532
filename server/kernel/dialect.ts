/** So many entries come if they are asked for and there are as many. */
const WHOLE_PAGE = 100;
/** Of a longer page, or of messages, no more come. */
const PAGE = 50;

/** Without their lists, even empty ones, these answers count as failed. */
const WHOLE = new Set([
  ...['/users/infos', '/users/listing', '/users/list_user_attributes'],
  ...['/channels/subscripted', '/channels/members', '/channels/availableInvites'],
  ...['/message/list_chat_members_not_having_keys', '/message/list_likes'],
  ...['/message/list_message_seen_users', '/message/users_locations', '/search/messages'],
  ...['/manage/list_groups', '/manage/list_users_by_group', '/manage/list_company_user_attributes'],
  ...['/manage/list_user_attributes', '/manage/get_sharelink_details', '/manage/list_marketplace_modules'],
  ...['/manage/list_auditlog', '/connections/simulate_login', '/call/list_callable_users'],
  ...['/folder/getBreadcrumbs', '/file/infos', '/poll/list_answers', '/poll/list_invites'],
  ...['/security/get_session_keys', '/security/query_device_keys', '/security/query_devices'],
  ...['/security/claim_onetime_keys', '/security/list_device_to_device_messages'],
  ...['/folder/get_recursive', '/folder/list_syncs', '/folder/list_sync_changes', '/users/me'],
]);

/** Settings that a client sends as "1" or "0", or as "true" or "false", and may get back as it likes. */
const SETTINGS = ['no_notification', 'is_visible', 'create_channel', 'limit_communication'];

const isEmpty = (value: unknown) => value === null || value === '' || (Array.isArray(value) && !value.length);

/**
 * With `isOther`, the server says the same as sparsely and as differently as other servers may. Tests then show whether
 * the client relies on what this one happens to do.
 */
export class Dialect {
  isOther = false;

  /** Shortens the pages that a client asks for. */
  hear(path: string, form: URLSearchParams): void {
    const limit = Number(form.get('limit'));
    if (this.isOther && limit > (path === '/message/content' ? PAGE : WHOLE_PAGE))
      form.set('limit', String(PAGE));
  }

  answer(path: string, payload: unknown): unknown {
    if (!this.isOther || !payload) return payload;
    // Only the last part of a file has something to tell.
    if (path === '/file/upload' && !('file' in Object(payload))) return null;
    return vary(payload, WHOLE.has(path));
  }

  /** Every event as it is sent: some come twice, and others are news that no client knows. */
  events(name: string, args: unknown[]): [name: string, ...args: unknown[]][] {
    if (!this.isOther) return [[name, ...args]];
    const event: [string, ...unknown[]] = [name, ...args.map((arg) => vary(arg, false))];
    const unknown = { event: 'polished', type: 'robot', object: { id: 1 }, time: 1 };
    return name === 'notification' ? [event, event, ['object_change', unknown]] : [event];
  }
}

/** Without what is empty, numbers and settings as texts, in another order, and with a field that came later. */
function vary(value: unknown, isWhole: boolean): unknown {
  const told: unknown = JSON.parse(JSON.stringify(value) ?? 'null');
  const change = (part: unknown): unknown => {
    // The text "0" would mean yes.
    if (typeof part === 'number' && part) return String(part);
    if (Array.isArray(part)) return part.map(change);
    if (typeof part !== 'object' || !part) return part;
    const fields = Object.entries(part)
      .filter(([, inner]) => !isEmpty(inner) || (isWhole && Array.isArray(inner)))
      .map(([name, inner]): [string, unknown] => {
        if (SETTINGS.includes(name)) return [name, inner ? '1' : '0'];
        return [name, change(inner)];
      });
    if ('id' in part) fields.push(['came_later', { since: 7 }]);
    return Object.fromEntries(fields.reverse());
  };
  return change(told);
}
