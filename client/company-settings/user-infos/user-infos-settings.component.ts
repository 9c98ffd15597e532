/*
 * Lists the user attributes of a company in a table and stages changes to them until the user
 * saves. The service holds the stored list, `edits` holds what differs from it, and `attributes`
 * lays the second over the first for both the table and the save. Renaming and hiding pass through
 * `edit`, whereas a new attribute goes to the server straight from its dialog. A save reads the
 * latest state, has `SharedEdits` compare it with the page, and then sends the changed attributes
 * side by side.
 */
import { ChangeDetectionStrategy, Component, computed, effect, inject, signal } from '@angular/core';
import { CompanyUserAttribute } from '@core/models/people/user-attribute';
import { ApiError } from '@core/request/api-error';
import { ButtonComponent } from '@kit/button/button.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { injectSharedEdits } from '@kit/modal/shared-edits';
import { FormCare } from '@kit/modal/form-care';
import { AlertComponent } from '@kit/panels/alert.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { AddButtonComponent } from '@kit/settings/add-button.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TableCellDirective } from '@kit/table/table-cell.directive';
import { TableComponent } from '@kit/table/table.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { injectLateRefusal } from '../late-refusal';
import { AttributeNameComponent } from './attribute-name.component';
import { RemoveAttributeComponent } from './remove-attribute.component';
import { UserAttributesService } from './user-attributes.service';
import { type UserInfosPage, UserInfosTableDataManager } from './user-infos-table-data-manager';

/**
 * An absent key means that the stored value stands, so an empty object changes nothing.
 */
type Edit = Partial<Pick<CompanyUserAttribute, 'name' | 'isVisible'>>;

const TEXTS = 'dashboard.companySettings.userInfos';
/** What the page edits, for `SharedEdits`. */
interface Version {
  attributes: Required<Edit & { id: number }>[];
}

const versionOf = (attributes: readonly CompanyUserAttribute[]): Version => ({
  attributes: attributes.map(({ id, name, isVisible }) => ({ id, name, isVisible })),
});

const CREATE_ERRORS = ['no_permission', 'limit_reached', 'invalid_request'] as const;

/** The attributes that the organisation notes about its users. Names and visibility are saved together. */
@Component({
  selector: 'app-user-infos-settings',
  imports: [
    AddButtonComponent,
    AlertComponent,
    ButtonComponent,
    LoadFailedComponent,
    SettingsPageComponent,
    SpinnerComponent,
    TableCellDirective,
    TableComponent,
    ToggleComponent,
    TranslatePipe,
  ],
  templateUrl: './user-infos-settings.component.html',
  styles: `
    p {
      color: var(--text-soft);
    }

    /* Room for the head and all three rows. */
    app-table {
      height: 232px;
      margin-inline: calc(-1 * var(--space-2));
    }

    app-toggle {
      padding: var(--space-1);
    }

    app-button {
      justify-self: end;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserInfosSettingsComponent implements UserInfosPage {
  protected readonly service = inject(UserAttributesService);
  private readonly translations = inject(TranslateService);
  private readonly dialogs = injectDialogs();
  private readonly tellLateRefusal = injectLateRefusal();

  protected readonly limit = { maxAttributes: 3 };
  /**
   * The manager receives the page before `attributes` below is set up, so its constructor must not
   * read the attributes yet.
   */
  protected readonly tableManager = new UserInfosTableDataManager(this);
  protected readonly isSaving = signal(false);
  protected readonly error = signal('');
  /** What is not saved yet, by attribute id. */
  private readonly edits = signal<Record<number, Edit>>({});

  private readonly shared = injectSharedEdits<Version>({ attributes: `${TEXTS}.title` });

  private readonly stored = computed(() => this.service.attributes() ?? []);
  /**
   * Builds fresh copies, so the stored objects stay untouched. The edit is assigned last and wins:
   * a stored name A with the edit { name: B } gives B and keeps the stored visibility. For an
   * attribute without an edit, Object.assign skips the undefined source.
   */
  readonly attributes = computed(() =>
    this.stored().map((stored) => Object.assign(new CompanyUserAttribute(), stored, this.edits()[stored.id])),
  );
  protected readonly isFull = computed(() => this.stored().length >= this.limit.maxAttributes);
  protected readonly changedAttributes = computed(() =>
    this.attributes().filter(({ name, isVisible }, index) => {
      // `attributes` maps `stored` one to one and in order, so the same index finds the original.
      const stored = this.stored()[index];
      return name !== stored.name || isVisible !== stored.isVisible;
    }),
  );

  constructor() {
    // The condition turns false during a save, when the edits are still here but already on their
    // way.
    inject(FormCare).askWhile(() => !!this.changedAttributes().length && !this.isSaving());
    effect(() => {
      // Read for the dependency: a new stored list or a new edit must run the effect again, so
      // that the table builds its rows anew.
      this.attributes();
      this.tableManager.initialize();
    });
  }

  async rename(attribute: CompanyUserAttribute): Promise<void> {
    const name = await this.dialogs.open(() => Promise.resolve(AttributeNameComponent), {
      heading: `${TEXTS}.rename`,
      name: attribute.name,
    });
    // A dialog that ends without a name stages nothing.
    if (name) this.edit(attribute, { name });
  }

  async askToRemove(attribute: CompanyUserAttribute): Promise<void> {
    const outcome = await this.dialogs.open(() => Promise.resolve(RemoveAttributeComponent), { attribute });
    if (outcome === 'hide') this.edit(attribute, { isVisible: false });
    // A removal drops all staged edits, including those of other attributes.
    if (outcome === 'removed') this.edits.set({});
  }

  protected add(): void {
    void this.dialogs.open(() => Promise.resolve(AttributeNameComponent), {
      heading: `${TEXTS}.addAttribute`,
      // With `store`, the dialog passes the name on and gets back null or the text of an error.
      // `rename` gives no such function and takes the name as the outcome instead.
      store: (name) => this.createAttribute(name),
    });
  }

  /** Forgets what the user has set back to the stored value: if sent, it would undo the change of somebody else. */
  protected edit({ id }: CompanyUserAttribute, edit: Edit): void {
    const stored = this.stored().find((one) => one.id === id);
    // Merges the earlier edit with the new one and keeps the keys that differ from the stored
    // value. With a stored name A and an earlier edit { name: B }, setting A again leaves an empty
    // object, and the attribute no longer counts as changed.
    const changes = Object.entries({ ...this.edits()[id], ...edit }).filter(
      ([key, value]) => value !== stored?.[key as keyof Edit],
    );
    this.edits.update((edits) => ({ ...edits, [id]: Object.fromEntries(changes) }));
  }

  /** A refused change stays on the page, to be mended and saved again. */
  protected async save(): Promise<void> {
    // Cleared first, because the check after `saveEdits` takes any text in `error` as a refusal of
    // this very save.
    this.error.set('');
    this.isSaving.set(true);
    await this.saveEdits();
    this.isSaving.set(false);
    if (this.error()) this.tellLateRefusal();
  }

  private async saveEdits(): Promise<void> {
    // Both versions are taken before the first await, so they show the page as it was when the
    // save began.
    const [opened, wanted] = [versionOf(this.stored()), versionOf(this.attributes())];
    const latest = await this.service.readLatest();
    if (latest instanceof ApiError) return this.error.set(editError(latest));
    const edits = await this.shared.layOver({ opened, latest: versionOf(latest), wanted });
    // Without a result nothing is sent: the edits stay and no error appears.
    if (!edits) return;
    await Promise.all(
      this.changedAttributes().map(async (attribute) => {
        const answer = await this.service.editAttribute(attribute);
        // Takes out the accepted attribute alone. The answers arrive in any order, so each one
        // must update the current record instead of writing back an older copy.
        if (answer === true) this.edits.update(({ [attribute.id]: _saved, ...others }) => others);
        else this.error.set(editError(answer));
      }),
    );
  }

  private async createAttribute(name: string): Promise<string | null> {
    const answer = await this.service.createAttribute(name, false);
    if (answer === true) {
      this.edits.set({});
      return null;
    }
    // A code outside the list falls back to `Unknown`, so that the key built from it has a known
    // ending.
    const code = CREATE_ERRORS.find((known) => known === answer.shortMessage) ?? 'Unknown';
    return String(this.translations.instant(answer.textOr(`${TEXTS}.createError.${code}`), this.limit));
  }
}

function editError({ shortMessage }: ApiError): string {
  // The ending of the text key is not the server's code throughout: `no_permission` becomes
  // `noPermission`, so the key can't be built from the code.
  if (shortMessage === 'invalid_request') return `${TEXTS}.editError.invalid_request`;
  return shortMessage === 'no_permission' ? `${TEXTS}.editError.noPermission` : `${TEXTS}.editError.Unknown`;
}
