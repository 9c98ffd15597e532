/*
 * Drives a dialog with two tabs: one shows who is in the room and who was just invited, the other
 * pages through a company's users so that they can be invited. The tab, the search term and the
 * company together form one filter, and an effect restarts the paged list whenever that filter
 * changes. Inviting goes through the conference service first, and only a link that comes back
 * without an error is then also written to the person in a chat.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ConferencesService } from '@api/calls/conferences.service';
import { UsersService } from '@api/users/users.service';
import { clipboardItem } from '@base/clipboard';
import { bestFirst } from '@base/text/fuzzy-search';
import { contains } from '@base/text/searching';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { injectCopy } from '@core/dialogs/inject-copy';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { PagedList } from '@kit/lists/paged-list';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TabsHeadComponent, TabsHeadItemComponent } from '@kit/tabs/tabs-head.component';
import { OutgoingMessageService } from '@messaging/sending/outgoing-message.service';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { SendToTargetsService } from '@widgets/chat-targets/send-to-targets.service';
import { firstValueFrom, interval, map } from 'rxjs';
import { ConferenceService } from '../conference.service';
import { initialsOf } from '../tiles/participant-tile.component';

const PAGE_SIZE = 100;

/** Who is in the conference or was just invited, and whom the user can invite. */
@Component({
  selector: 'app-participants-modal',
  imports: [
    DIALOG_PARTS,
    IconComponent,
    InfiniteScrollDirective,
    LoadFailedComponent,
    ProfileImageComponent,
    RovingListDirective,
    RowWindowDirective,
    SearchInputComponent,
    SpinnerComponent,
    TabsHeadComponent,
    TabsHeadItemComponent,
  ],
  templateUrl: './participants-modal.component.html',
  styleUrl: './participants-modal.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ParticipantsModalComponent {
  readonly roomId = input.required<number>();
  /** The one that is open at first. */
  readonly tab = input<'participants' | 'add'>('participants');
  readonly closed = output<void>();
  private readonly conference = inject(ConferenceService);
  private readonly api = inject(ConferencesService);
  private readonly users = inject(UsersService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly outgoingMessages = inject(OutgoingMessageService);
  private readonly sender = inject(SendToTargetsService);
  private readonly translate = inject(TranslateService);
  private readonly copy = injectCopy(
    'dashboard.chats.chat.chatMessage.copied.success',
    `globalError.${GlobalErrorKey.Unknown}.title`,
  );
  /**
   * Read once, when the component is created. It is a plain value and no signal, so a later change
   * would not reach the filter.
   */
  private readonly ownId = inject(TolvarinService).userInfo?.id;
  private readonly company = inject(Store).selectSignal(selectActiveCompany);

  protected readonly initialsOf = initialsOf;
  /**
   * Follows the input but stays writable, so the user can switch tabs. A new value of the input
   * replaces the user's choice.
   */
  protected readonly currentTab = linkedSignal(() => this.tab());
  protected readonly searchTerm = signal('');
  protected readonly isInviting = signal(false);

  /**
   * With requireSync the stream must emit as soon as it is subscribed to, or toSignal throws. In
   * return, the signals below need no case for undefined.
   */
  protected readonly participants = toSignal(this.conference.participants$, { requireSync: true });
  protected readonly filteredParticipants = computed(() =>
    this.participants().filter(({ name = '' }) => contains(name, this.searchTerm())),
  );
  private readonly invited = toSignal(this.conference.invitedParticipants$, { requireSync: true });
  /**
   * Ticks once a second so that the seconds of each invitation are counted anew. It can lag behind
   * an invitation by up to a tick: with the last tick at 10,000 ms and an invitation at 10,400 ms,
   * the floor gives -1, which is why the result is held at 0 or more.
   */
  private readonly now = toSignal(interval(1000).pipe(map(() => Date.now())), { initialValue: Date.now() });
  /** Without those who have joined. Only their names tell who they are. */
  protected readonly invitedPeople = computed(() =>
    this.invited()
      .filter(({ user }) => !this.participants().some(({ name }) => name === user.name))
      .map(({ user, invitedAt }) => ({
        user,
        seconds: Math.max(0, Math.floor((this.now() - invitedAt) / 1000)),
      })),
  );

  /**
   * A computed of its own, because it compares by value: a new company object with the same id
   * leaves the filter unchanged and does not restart the list.
   */
  private readonly companyId = computed(() => this.company()?.id);
  /**
   * The company id is left out on the participants tab, so no users are requested until the other
   * tab is opened. The search term serves both tabs, so typing on either one yields a new filter.
   */
  private readonly filter = computed(() => ({
    companyId: this.currentTab() === 'add' ? this.companyId() : undefined,
    search: this.searchTerm(),
    excludeUserIds: this.ownId === undefined ? [] : [this.ownId],
  }));
  protected readonly availablePeople = new PagedList<User>({
    pageSize: PAGE_SIZE,
    fetch: (offset) => {
      // The company id is an argument of its own, and only the rest of the filter goes into the
      // query. Without an id there is no request.
      const { companyId, ...filter } = this.filter();
      return companyId ? this.users.listing(companyId, { ...filter, limit: PAGE_SIZE, offset }) : null;
    },
    prepare: (users) => bestFirst(this.searchTerm(), users),
  });

  constructor() {
    // Reading the filter here only registers it as a dependency. The restart runs untracked, so
    // signals that the list reads or writes on the way cannot trigger this effect again. The
    // cleanup runs before each rerun and on destruction, so the old listing is stopped before the
    // next one starts.
    effect((onCleanup) => {
      this.filter();
      untracked(() => this.availablePeople.restart());
      onCleanup(() => this.availablePeople.stop());
    });
  }

  /**
   * Compares ids, since both sides are users. The list of invited people above has to match by
   * name, because it compares users with participants.
   */
  protected isInvited({ id }: User): boolean {
    return this.invited().some(({ user }) => user.id === id);
  }

  protected async invite(user: User): Promise<void> {
    // One flag covers the whole list: while a request runs, a click on another person is dropped
    // too. The second check keeps a person from being invited twice.
    if (this.isInviting() || this.isInvited(user)) return;
    this.isInviting.set(true);
    const link = await this.conference.inviteUsers(this.roomId(), [user]);
    // Released before the chat message is sent, so the next person can be invited while that
    // message is still on its way.
    this.isInviting.set(false);
    // An error comes back as a value here, not as an exception. Without a link there is nothing to
    // write, so the method ends.
    if (link instanceof ApiError) return this.messages.showToastFailure(link, GlobalErrorKey.Unknown);
    await this.writeTo(user, link);
  }

  /** The server mails the link. Whoever is at their screen learns of it sooner by a message. */
  private async writeTo(user: User, link: string): Promise<void> {
    // Ends without a message to the user, because the invitation itself has already succeeded by
    // now.
    if (!this.company()?.permissions?.createConversations) return;
    const text = this.translate.instant('dashboard.conference.participants.invitation', { link }) as string;
    // The inviter stays in the conference instead of being led to the chat.
    await this.sender.send([user], (chat) => [this.outgoingMessages.createMessage(text, null, chat)], {
      destroyed: true,
    });
  }

  protected async copyInviteLink(): Promise<void> {
    // Not awaited on purpose: the clipboard item receives the pending promise, so the write can
    // begin within the user's click. Some browsers refuse a write that begins only after a network
    // request.
    const link = firstValueFrom(this.api.invite(this.roomId())).then((answer) => {
      // The API delivers errors as ordinary answers. Throwing rejects the promise, so an error
      // object cannot end up as the copied text.
      if (answer instanceof ApiError) throw answer;
      return answer;
    });
    await this.copy(clipboardItem({ 'text/plain': link }));
  }
}
