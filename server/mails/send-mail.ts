import { escapeHtml } from '../../client/base/text/escape-html';
import { currentMemberships } from '../company/tables';
import type { OpenCall } from '../kernel/path';
import type { UserRecord } from '../people/tables';
import { defaultTemplates, type MailKind } from './default-templates';
import { keepsSecrets } from './secrets';
import { templateId } from './tables';

const SERVER_NAME = 'Tolvarin';

/**
 * Mails a user in the words of an organisation, by default their first. The plain text is always printed, the HTML
 * only where the organisation has changed it.
 */
export function sendMail(
  { state, push, mail }: Pick<OpenCall, 'state' | 'push' | 'mail'>,
  user: Readonly<UserRecord>,
  kind: MailKind,
  own: Record<string, string>,
  companyId = currentMemberships(state, user.id).at(0)?.company_id ?? 0,
): void {
  const values = new Map(
    Object.entries({
      EMAIL: user.email,
      FIRST_NAME: user.first_name ?? '',
      LAST_NAME: user.last_name ?? '',
      COMPANY_NAME: state.companies.get(companyId)?.name ?? '',
      BASE_URL: push.address,
      SERVER_NAME,
      ...own,
    }),
  );
  const fill = (template: string, escape = (value: string) => value) =>
    template.replace(/\[\[(\w+)\]\]/g, (placeholder, name: string) =>
      escape(asOneLine(values.get(name) ?? placeholder)),
    );
  const stored = (name: string) => {
    const template = state.mailTemplates.get(templateId(companyId, name))?.content;
    return template && keepsSecrets(name, template) ? template : undefined;
  };

  const text = fill(stored(`${kind}_text`) ?? defaultTemplates.get(`${kind}_text`)!);
  const html = stored(kind);
  mail(user.email, html ? `${text}\n${fill(html, escapeHtml)}` : text);
}

/** Some values are chosen by anybody, such as the name of an app. They must not add lines to the mail. */
const asOneLine = (value: string) => value.replace(/\p{Cc}+/gu, ' ');
