import type { Store } from '../kernel/store';

/** An organisation's own wording of a mail. */
export interface MailTemplateRecord {
  /** The organisation's id and the template's name, such as "1/send_restore_key_text". */
  id: string;
  content: string;
}

export const mailTables = (store: Store) => ({
  mailTemplates: store.table<MailTemplateRecord>('mail_templates'),
});

export const templateId = (companyId: number, name: string): string => `${companyId}/${name}`;
