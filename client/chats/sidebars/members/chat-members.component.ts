/*
 * Lists the people of a chat in one of three views, chosen by `membersToShow`. For a channel the
 * rows come from ChatMembersService, which loads them in portions as the user scrolls and takes
 * the search term; for other chats they come from the chat itself. An effect starts the service
 * for the view, and `members` picks the source that the list and the empty text both rely on.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  signal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ChatMembersService } from '@channels/entries/members';
import { ChannelMembersFilter, type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { injectNames } from '@core/session/names';
import { selectPermissions } from '@core/store/permissions';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { ChatDialogsService } from '@messaging/chats/chat-dialogs.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatPanelComponent } from '@widgets/chat-panel/chat-panel.component';
import { canInvite } from '../../chat-rights';
import { ChatMemberComponent } from './chat-member.component';

const { Members, MembershipPending, MembershipRequested } = ChannelMembersFilter;

/** The people of a chat: its members, those who asked to join, or those who were invited. */
@Component({
  selector: 'app-chat-members',
  imports: [
    ChatMemberComponent,
    ChatPanelComponent,
    IconButtonComponent,
    InfiniteScrollDirective,
    LoadFailedComponent,
    RovingListDirective,
    RowWindowDirective,
    SearchInputComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  template: `
    <app-chat-panel [heading]="heading()">
      @if (offersInvitation()) {
        <app-icon-button
          hoverText="dashboard.chats.sidebar.chatInfo.actions.inviteMembers"
          balloonPosition="down"
          icon="personAdd"
          [disabled]="!canInvite()"
          (clicked)="showMemberInvite()"
        />
      }
      <div class="people">
        @if (isChannel()) {
          <app-search-input
            [placeholder]="'dashboard.companySettings.user.placeholder' | translate"
            [delay]="250"
            (searchTermChange)="search($event)"
          />
        }
        <div class="scroller" (appInfiniteScroll)="service.loadNext()">
          <div
            #near="rowWindow"
            role="list"
            appRovingList="app-chat-member"
            [appRowWindow]="members()"
            [rowHeight]="56"
          >
            @for (member of near.drawn(); track member.id) {
              <app-chat-member role="listitem" [member]="member" [chat]="chat()" />
            }
          </div>
          @if (isLoading()) {
            <app-spinner />
          } @else if (hasFailed()) {
            <app-load-failed (retry)="service.loadNext()" />
          } @else if (emptyText(); as text) {
            <p role="status">{{ text | translate }}</p>
          }
        </div>
      </div>
    </app-chat-panel>
  `,
  styles: `
    :host {
      display: contents;
    }

    .people {
      display: flex;
      flex-direction: column;
      height: 100%;
    }

    app-search-input {
      flex: none;
      margin: var(--space-4) var(--space-4) 0;
    }

    .scroller {
      padding: var(--space-2);
      overflow: hidden auto;
      scrollbar-width: thin;
    }

    p {
      padding: var(--space-6) var(--space-4);
      color: var(--text-faint);
      text-align: center;
    }

    app-spinner {
      margin-block: var(--space-4);
    }
  `,
  providers: [ChatMembersService],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatMembersComponent {
  readonly chat = input.required<Chat>();
  /**
   * Decides what the service loads, the heading, the invite button and the empty text. Without a
   * value it is the view of the full members.
   */
  readonly membersToShow = input(Members);
  /**
   * Provided by this component, so each panel has its own instance, and its list and search are
   * not shared with another open panel.
   */
  protected readonly service = inject(ChatMembersService);
  private readonly chatDialogs = inject(ChatDialogsService);

  private readonly permissions = inject(Store).selectSignal(selectPermissions);
  private readonly names = injectNames();
  /**
   * The three streams must each emit on subscription because of `requireSync`; otherwise creating
   * the component throws. This happens before the effect calls `init`, so the service needs
   * starting values of its own.
   */
  private readonly loaded = toSignal(this.service.members$, { requireSync: true });
  protected readonly isLoading = toSignal(this.service.isLoading$, { requireSync: true });
  protected readonly hasFailed = toSignal(this.service.hasFailed$, { requireSync: true });
  /**
   * A copy of the term sent to the service, kept so that `emptyText` can tell a search without
   * hits from an empty view.
   */
  private readonly searchTerm = signal('');

  protected readonly isChannel = computed(() => this.chat().type === ChatTypeEnum.Channel);
  /**
   * The filter's value is itself the last part of the translation key, so each view needs a
   * matching entry under `head`.
   */
  protected readonly heading = computed(
    () => `dashboard.chats.sidebar.chatMembers.head.${this.membersToShow()}`,
  );
  /**
   * People who ask to join are not invited, so that view has no button. In the other views of a
   * channel the button is shown even without the right to invite, but is then disabled by
   * `canInvite`.
   */
  protected readonly offersInvitation = computed(
    () => this.isChannel() && this.membersToShow() !== MembershipRequested,
  );
  protected readonly canInvite = computed(() => canInvite(this.chat(), this.permissions()));
  /**
   * Outside channels the loaded list is ignored, and the chat's own members are put in order by
   * the names service.
   */
  protected readonly members = computed(() =>
    this.isChannel() ? this.loaded() : this.names.sorted(this.chat().members),
  );
  /**
   * Null while there are rows. The search is tested before the view: with the term 'ann' and no
   * hits the text is `noSearchResult` even among pending members. The template asks for it only
   * when nothing is loading and nothing has failed.
   */
  protected readonly emptyText = computed(() => {
    if (this.members().length) return null;
    if (this.searchTerm()) return 'dashboard.chats.sidebar.chatMembers.noSearchResult';
    if (this.membersToShow() === Members) return 'dashboard.chats.sidebar.chatMembers.nobodyElse';
    if (this.membersToShow() === MembershipPending)
      return 'dashboard.chats.sidebar.chatMembers.noMorePending';
    return 'dashboard.chats.sidebar.chatMembers.noMoreRequests';
  });

  constructor() {
    effect(() => {
      // Read outside `untracked`, which makes the view the only trigger. A new `chat` object, or
      // signals read within `init`, would otherwise start the list again and lose the pages
      // already loaded.
      const view = this.membersToShow();
      untracked(() => this.service.init(this.chat(), view));
    });
  }

  /**
   * Both places get the trimmed term. Input of spaces only becomes an empty string, which
   * `emptyText` treats as no search.
   */
  protected search(term: string): void {
    this.searchTerm.set(term.trim());
    this.service.setSearch(term.trim());
  }

  protected showMemberInvite(): void {
    this.chatDialogs.showMemberInvite$.next({ visible: true, chat: this.chat() });
  }
}
