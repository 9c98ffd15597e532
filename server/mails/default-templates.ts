/** What each mail says, what it asks the reader to do, and the placeholder of the address where they do it. */
const MAILS = {
  channel_notification: ['There is a new message in [[CHANNEL_NAME]].', 'Read it', 'BASE_URL'],
  conversation_notification: ['There is a new message from [[MEMBERSTRING]].', 'Read it', 'BASE_URL'],
  email_validation: ['Hello [[FIRST_NAME]], is [[EMAIL]] yours?', 'Confirm your address', 'LINK'],
  invite_notification: ['You are invited to [[CHANNEL_NAME]]. [[TEXT]]', 'Sign in', 'BASE_URL'],
  send_register_key: ['[[COMPANY_NAME]] has made an account for you.', 'Activate your account', 'LINK'],
  send_restore_key: ['Hello [[FIRST_NAME]], have you forgotten your password?', 'Set a new password', 'LINK'],
  membership_expiry: [
    'Hello [[NAME]], your membership of [[COMPANY]] ends on [[DATE]] at [[TIME]].',
    'Sign in',
    'BASE_URL',
  ],
  login_notification: [
    'A new device ([[APP_NAME]]) signed in to your account from [[IP_ADDRESS]] on [[DATE]] at [[TIME]].',
    'See your devices',
    'LINK',
  ],
  auth_request: [
    'A new device ([[APP_NAME]]) wants to sign in to your account from [[IP_ADDRESS]].',
    'Approve your login',
    'LINK',
  ],
} as const;

/**
 * Ties callers to the table above: a new kind needs an entry there, and its two templates come
 * with it.
 */
export type MailKind = keyof typeof MAILS;

/**
 * The message and the action go in as they stand, unescaped, and the plain template uses the same
 * words, so they must read well both as text and as markup. The address is the name of a
 * placeholder: for auth_request, 'LINK' makes the href [[LINK]], which is filled in when a mail is
 * sent. keepsSecrets accepts a secret there if it is the whole address or follows [[BASE_URL]].
 * sendMail does not fall back on this HTML; it sends the plain text alone unless the organisation
 * has stored its own.
 */
const asHtml = (message: string, action: string, address: string) => `\
<table role="presentation" width="100%" cellpadding="0" cellspacing="0" style="background: #f0f1f4; font-family: sans-serif">
  <tr>
    <td align="center" style="padding: 24px">
      <table role="presentation" width="440" cellpadding="0" cellspacing="0" style="background: #ffffff; color: #1c1d21">
        <tr><td style="padding: 24px 24px 16px">${message}</td></tr>
        <tr><td style="padding: 0 24px 24px"><a href="[[${address}]]" style="color: #2f3950; font-weight: bold">${action}</a></td></tr>
      </table>
      <p style="color: #50545f; font-size: 12px">This mail was sent to [[EMAIL]].</p>
    </td>
  </tr>
</table>`;

/** Each kind of mail has an HTML template under its name, and a plain one whose name ends in "_text". */
export const defaultTemplates = new Map(
  Object.entries(MAILS).flatMap(([kind, [message, action, address]]): [string, string][] => [
    [kind, asHtml(message, action, address)],
    [`${kind}_text`, `${message}\n${action}: [[${address}]]`],
  ]),
);
