/*
 * Shows the organisation's mail texts as cards and lets one be edited, stored or reset at a time.
 * `load` fills `templates` and takes `state` from loading to ready or failed, while `openId` says
 * which card is being edited. Storing passes through `mayLackLink`, which may ask about a lacking
 * placeholder, and then `send`, which lays the edit over the server's present text before it
 * posts. The local copy changes and the editor closes once the server has answered `true`.
 * Resetting takes another way: the server's answer replaces the whole set.
 */
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  Injector,
  signal,
  viewChild,
} from '@angular/core';
import { EmailTemplateId, type EmailTemplates } from '@api/company/company-records';
import { CompanyService } from '@api/company/company.service';
import { ApiError } from '@core/request/api-error';
import { injectQuery } from '@core/request/query';
import { ButtonComponent } from '@kit/button/button.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { injectSharedEdits } from '@kit/modal/shared-edits';
import { FormCare } from '@kit/modal/form-care';
import { UnsavedWork } from '@kit/modal/unsaved-work';
import { AlertComponent } from '@kit/panels/alert.component';
import { CardComponent } from '@kit/panels/card.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { injectLateRefusal } from '../late-refusal';
import { MailEditorComponent } from './mail-editor.component';

const T = 'dashboard.companySettings.templates';

/** The links and keys for which some mails are sent. A mail with none of them is of no use. */
const NEEDED: Readonly<Record<string, string[]>> = {
  auth_request: ['[[LINK]]'],
  email_validation: ['[[LINK]]'],
  send_register_key: ['[[LINK]]', '[[KEY]]'],
  send_restore_key: ['[[LINK]]'],
};

/** The texts of the mails that the server sends for the organisation. One is open at a time. */
@Component({
  selector: 'app-mail-settings',
  imports: [
    AlertComponent,
    ButtonComponent,
    CardComponent,
    LoadFailedComponent,
    MailEditorComponent,
    SettingsPageComponent,
    TranslatePipe,
  ],
  templateUrl: './mail-settings.component.html',
  styles: `
    app-card {
      width: 100%;
      max-width: 840px;
      margin-inline: auto;
    }

    app-alert,
    app-mail-editor {
      margin-block-end: var(--space-3);
    }

    .buttons {
      display: flex;
      flex-wrap: wrap;
      justify-content: flex-end;
      gap: var(--space-2);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MailSettingsComponent {
  private readonly admin = inject(CompanySettingsService);
  private readonly companyApi = inject(CompanyService);
  private readonly dialogs = injectDialogs();
  private readonly tellLateRefusal = injectLateRefusal();
  private readonly query = injectQuery();
  private readonly injector = inject(Injector);
  private readonly unsavedWork = inject(UnsavedWork);
  private readonly openEditor = viewChild(MailEditorComponent);

  /**
   * The keys and the plain text flag all come from the id, so a new member of `EmailTemplateId`
   * gets a card at once but still needs its title and description translated.
   */
  protected readonly cards = Object.values(EmailTemplateId).map((id) => ({
    id,
    title: `${T}.${id}.title`,
    description: `${T}.${id}.description`,
    isPlainText: id.endsWith('_text'),
  }));
  /**
   * Maps each template id to the title key of its card, which serves as the label of that entry.
   */
  private readonly edits = injectSharedEdits<Partial<Record<EmailTemplateId, string>>>(
    Object.fromEntries(this.cards.map(({ id, title }) => [id, title])) as Record<EmailTemplateId, string>,
  );
  protected readonly mayEdit = computed(() => this.admin.permissions().adminEditEmailTemplates);
  protected readonly templates = signal<EmailTemplates>({});
  /**
   * While this is `storing`, a second `store` returns at once and the question about unsaved work
   * is held back.
   */
  protected readonly state = signal<'loading' | 'failed' | 'ready' | 'storing'>('loading');
  protected readonly openId = signal<EmailTemplateId | null>(null);
  /**
   * Holds a translation key, not a finished text. Empty means that there is nothing to report.
   */
  protected readonly error = signal('');
  /** Read once, so that a template never goes to another organisation than it came from. */
  private readonly companyId = this.admin.companyId();

  constructor() {
    // With no editor open, `openEditor()` is undefined and the condition is false. During storing
    // it is false too, as the text is then already on its way.
    inject(FormCare).askWhile(() => !!this.openEditor()?.isEdited() && this.state() !== 'storing');
    void this.load();
  }

  protected async load(): Promise<void> {
    this.state.set('loading');
    const answer = await this.query(this.companyApi.getEmailTemplates(this.companyId));
    if (answer instanceof ApiError) return this.state.set('failed');
    this.templates.set(answer);
    this.state.set('ready');
  }

  /** The button that was pressed goes away, so the focus moves to the first control that is left in its card. */
  protected open(id: EmailTemplateId | null, card: HTMLElement): void {
    // The signal changes the page at the next render, so the focus has to wait for that. The
    // injector is handed over because this method runs outside an injection context.
    this.openId.set(id);
    this.error.set('');
    afterNextRender(() => card.querySelector<HTMLElement>('textarea, button')?.focus(), {
      injector: this.injector,
    });
  }

  protected async close(card: HTMLElement): Promise<void> {
    if (await this.unsavedWork.mayLeave()) this.open(null, card);
  }

  /**
   * The state is checked before the question about the link, and `storing` is set after it, so the
   * page is not locked while the user is still deciding.
   */
  protected async store(id: EmailTemplateId, content: string, card: HTMLElement): Promise<void> {
    if (this.state() === 'storing' || !(await this.mayLackLink(id, content))) return;
    this.error.set('');
    this.state.set('storing');
    const answer = await this.send(id, content);
    // Comes before the outcomes are told apart, so the editor can be used again after an error or
    // a null as well.
    this.state.set('ready');
    // The user turned back, so the editor stays open with the text and no error is shown.
    if (answer === null) return;
    if (answer !== true) {
      this.tellLateRefusal();
      return this.error.set(
        answer.shortMessage === 'secret_exposed' ? `${T}.save.exposed` : `${T}.save.error`,
      );
    }
    // Builds a new object because a signal compares by reference and would not report a change
    // made inside the old one.
    this.templates.update((templates) => ({ ...templates, [id]: { content } }));
    // The user may have left the page during the request. A detached card has nothing to render or
    // focus.
    if (card.isConnected) this.open(null, card);
  }

  /**
   * One placeholder of the list is enough. The ending `_text` is cut off first, so
   * `send_register_key_text` is looked up as `send_register_key` and passes with `[[KEY]]` alone.
   * With neither, the question names `[[LINK]] / [[KEY]]`. Ids without an entry pass unasked.
   */
  private async mayLackLink(id: EmailTemplateId, content: string): Promise<boolean> {
    const needed = NEEDED[id.replace(/_text$/, '')];
    if (!needed || needed.some((placeholder) => content.includes(placeholder))) return true;
    return this.dialogs.confirm({
      title: `${T}.save.noLink`,
      message: `${T}.save.noLink.question`,
      parameters: { placeholder: needed.join(' / ') },
      confirm: `${T}.save.noLink.confirm`,
      danger: true,
    });
  }

  /** Null if the user turns back to the mail. */
  private async send(id: EmailTemplateId, content: string): Promise<true | ApiError | null> {
    // Read anew, because somebody else may have changed the text since `load`.
    const latest = await firstValueFrom(this.companyApi.getEmailTemplates(this.companyId));
    if (latest instanceof ApiError) return latest;
    // Cuts a whole set down to the one text at stake, so changes to other mails play no part in
    // the comparison.
    const versionOf = (templates: EmailTemplates) => ({ [id]: templates[id]?.content });
    const edits = await this.edits.layOver({
      opened: versionOf(this.templates()),
      latest: versionOf(latest),
      wanted: { [id]: content },
    });
    // A null from `layOver` is passed on as it is, and nothing is posted.
    return edits && firstValueFrom(this.companyApi.storeEmailTemplate(this.companyId, id, edits.record[id]!));
  }

  protected async restore(id: EmailTemplateId): Promise<void> {
    await this.dialogs.confirm({
      title: `${T}.reset`,
      message: `${T}.reset.question`,
      confirm: `${T}.reset`,
      danger: true,
      // Handing the error back leaves the report to the dialog. On success the answer is the full
      // set of templates, so it replaces the signal instead of being merged into it.
      action: async () => {
        const answer = await firstValueFrom(this.companyApi.restoreEmailTemplate(this.companyId, id));
        if (answer instanceof ApiError) return answer;
        this.templates.set(answer);
        this.error.set('');
        return true;
      },
    });
  }
}
