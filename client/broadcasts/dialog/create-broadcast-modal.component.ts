/*
 * Holds the form for a broadcast list; whether the list taken from the service has an id decides
 * between creating and editing. Saving first expands the chosen groups into people. A new list
 * then takes one request, while an existing one is read afresh, has its name reconciled, and is
 * renamed, reduced and extended in separate requests. Between these, storedIds follows what the
 * server holds, so that a repeated save can go on from there. Failures travel back as ApiError
 * values and are shown by create().
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  computed,
  inject,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { BroadcastsService } from '@api/broadcasts/broadcasts.service';
import { GroupExpansionService } from '@channels/entries/group-expansion';
import { diffLists } from '@base/utils';
import { EarlyTypingService } from '@chats/entries/early-typing';
import type { User } from '@core/models/people/user';
import type { UserGroup } from '@core/models/people/user-group';
import { ApiError } from '@core/request/api-error';
import { injectQuery } from '@core/request/query';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { injectDialogError } from '@kit/modal/dialog-error';
import { findLatest, GONE, injectSharedEdits } from '@kit/modal/shared-edits';
import { AlertComponent } from '@kit/panels/alert.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { DepartedPeopleService } from '@messaging/chats/departed-people.service';
import { TranslatePipe } from '@ngx-translate/core';
import { UserPickerComponent } from '@widgets/user-picker/user-picker.component';
import { firstValueFrom } from 'rxjs';
import { BroadcastService } from '../broadcast.service';
import { BroadcastOutboxService } from '../conversation/broadcast-outbox.service';

/** Creates or edits a broadcast list. A chosen group stands for its members at the moment of saving. */
@Component({
  selector: 'app-create-broadcast-modal',
  imports: [
    AlertComponent,
    ButtonComponent,
    FocusOnInitDirective,
    FormsModule,
    LabelInputComponent,
    LoadFailedComponent,
    SpinnerComponent,
    TranslatePipe,
    UserPickerComponent,
  ],
  templateUrl: './create-broadcast-modal.component.html',
  styles: `
    :host {
      display: flex;
      flex-direction: column;
      gap: var(--space-3);
      height: 100%;
      padding: var(--space-1);
      --under: var(--sheet);
    }

    h1 {
      font: var(--type-title);
    }

    app-label-input {
      flex: none;
    }

    /* In a low window the dialog scrolls, or there would be no room for the list. */
    .recipients {
      flex: 1;
      min-height: 200px;
    }

    app-button {
      align-self: flex-end;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CreateBroadcastModalComponent {
  readonly onClose = output<void>();
  private readonly service = inject(BroadcastService);
  private readonly api = inject(BroadcastsService);
  private readonly groups = inject(GroupExpansionService);
  private readonly departed = inject(DepartedPeopleService);
  private readonly earlyTyping = inject(EarlyTypingService);
  private readonly outbox = inject(BroadcastOutboxService);
  private readonly lifetime = inject(DestroyRef);
  private readonly query = injectQuery();

  /**
   * Read once: a later value in broadcastToEdit$ does not reach a dialog that is already open.
   */
  protected readonly broadcast = this.service.broadcastToEdit$.value;
  protected readonly name = signal(this.broadcast.name);
  protected readonly selectedItems = signal<User[]>([]);
  protected readonly selectedGroups = signal<UserGroup[]>([]);
  /**
   * Starts as loaded because a new list has nothing to fetch; for an existing one the constructor
   * switches to loading at once.
   */
  protected readonly recipients = signal<'loading' | 'loaded' | 'failed'>('loaded');
  protected readonly isLoading = signal(false);
  protected readonly error = injectDialogError();
  protected readonly isComplete = computed(
    () => !!this.name() && this.selectedItems().length + this.selectedGroups().length > 0,
  );
  /** The recipients as the server has them, also after a save that got only half way. */
  private storedIds: readonly number[] = [];
  private readonly edits = injectSharedEdits<{ name: string }>({
    name: 'dashboard.chats.chatList.broadcasts-create.name',
  });

  /**
   * On closing, early typing is cancelled if chat() is null or undefined; with a value there it is
   * left to run on.
   */
  constructor() {
    if (this.broadcast.id) void this.loadRecipients();
    this.lifetime.onDestroy(() => this.earlyTyping.chat() ?? this.earlyTyping.cancel());
  }

  /**
   * Stored ids and selection are filled from the same answer, so an untouched form yields no
   * recipients to add or remove. On failure both keep their former values.
   */
  protected async loadRecipients(): Promise<void> {
    this.recipients.set('loading');
    const users = await this.query(this.api.listMembers(this.broadcast.id!));
    if (users instanceof ApiError) return this.recipients.set('failed');
    this.storedIds = users.map(({ id }) => id);
    this.selectedItems.set(users);
    this.recipients.set('loaded');
  }

  /** Runs to its end also when the dialog is closed meanwhile. */
  protected async create(): Promise<void> {
    // A second call during a save ends here, so a double click does not create two lists.
    if (!this.isComplete() || this.isLoading()) return;
    this.isLoading.set(true);
    this.error.set('');
    // Just for a new list: add() later takes the collected text as that list's draft, a step that
    // editing does not have.
    if (!this.broadcast.id) this.earlyTyping.collect();
    const answer = await this.save(this.name());
    this.isLoading.set(false);
    if (answer instanceof ApiError) {
      // A list that no longer exists gets its own message key, other failures the general one.
      const reason = answer.shortMessage === GONE ? 'sharedEdits.gone' : 'dashboard.broadcasts.saveFailed';
      this.error.set(answer.textOr(reason));
      // If the dialog was closed meanwhile, the destroy callback has already decided about early
      // typing.
      if (!this.lifetime.destroyed) this.earlyTyping.cancel();
      // An answer of false leaves the form open without an error. The destroyed check matters
      // because Angular throws when an output emits after its component has gone.
      void this.departed.explain(answer, this.selectedItems());
    } else if (answer && !this.lifetime.destroyed) this.onClose.emit();
  }

  /** False if the user turns back to the form. */
  private async save(name: string): Promise<boolean | ApiError> {
    // Nothing has been sent yet at this point, so a group that cannot be expanded ends the save
    // with the list unchanged.
    const people = await this.groups.expand(this.selectedItems(), this.selectedGroups());
    if (people instanceof ApiError) return people;
    const ids = people.map(({ id }) => id);
    const answer = await (this.broadcast.id
      ? this.change(this.broadcast.id, name, ids)
      : this.add(name, ids));
    // Also after a failure: some steps may have been carried out.
    this.service.loadBroadcastLists();
    return answer;
  }

  /**
   * When the dialog was closed during the request, the list still exists, but the user is not
   * taken to it. Otherwise the draft is set before the list is chosen, so that it is ready when
   * the conversation opens.
   */
  private async add(name: string, ids: readonly number[]): Promise<true | ApiError> {
    const list = await firstValueFrom(this.api.create(name, ids));
    if (list instanceof ApiError) return list;
    if (this.lifetime.destroyed) return true;
    this.outbox.setDraft(list.id!, this.earlyTyping.takeText());
    this.service.choose(list);
    return true;
  }

  private async change(listId: number, name: string, ids: readonly number[]): Promise<boolean | ApiError> {
    // The list is read again because another device may have renamed or deleted it while the form
    // was open. An error returns before any change is sent.
    const latest = findLatest(await firstValueFrom(this.api.list()), listId);
    if (latest instanceof ApiError) return latest;
    // Compares three names: the one the form opened with, the server's current one and the one
    // typed. No result means the save stops here and the form stays.
    const edits = await this.edits.layOver({
      opened: { name: this.broadcast.name },
      latest: { name: latest.name },
      wanted: { name },
    });
    if (!edits) return false;
    // With stored ids 1, 2, 3 and chosen ids 2, 3, 4, added is 4 and removed is 1.
    const { added, removed } = diffLists(ids, this.storedIds);
    const { name: newName } = edits.changes;
    // An undefined name means nothing to rename, and the request is skipped. Each step must
    // succeed before the next one starts.
    const renamed = newName === undefined || (await firstValueFrom(this.api.rename(listId, newName)));
    if (renamed instanceof ApiError) return renamed;
    const isSmaller = !removed.length || (await firstValueFrom(this.api.remove(listId, removed)));
    if (isSmaller instanceof ApiError) return isSmaller;
    // Keeps the stored ids without the removed ones. In the example 2 and 3 remain; if adding 4
    // then fails, the next save finds nothing to remove and just adds 4.
    this.storedIds = diffLists(this.storedIds, removed).added;
    return !added.length || firstValueFrom(this.api.add(listId, added));
  }
}
