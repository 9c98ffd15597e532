/*
 * Shows selectable rows next to chips for what is already picked. Rows come from a list of
 * suggestions fixed at creation, or from `TargetSearch` as soon as it holds a term. The picks live
 * in the `selected` model, from which both rows and chips are derived, so a picked target leaves
 * the rows and may return when its chip is removed. Adding and removing both end in `choose`,
 * which also resets the search.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, model, signal } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { isNamedAmong } from '@base/text/searching';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompanyChannels, selectConversations } from '@core/store/chats';
import { selectPermissions } from '@core/store/permissions';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { ChipContainerComponent } from '@kit/chips/chip-container.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { SelectScrollerItemComponent } from '@kit/lists/select-scroller-item.component';
import { SelectScrollerComponent } from '@kit/lists/select-scroller.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { type ChatTarget, inTargetOrder, targetKey } from './chat-target';
import { TargetSearch } from './target-search';

/** Picks the channels, conversations and people that something is sent to. */
@Component({
  selector: 'app-chat-target-picker',
  imports: [
    AlertComponent,
    ChipContainerComponent,
    InfoBannerComponent,
    LoadFailedComponent,
    ProfileImageComponent,
    RowWindowDirective,
    SearchInputComponent,
    SelectScrollerComponent,
    SelectScrollerItemComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './chat-target-picker.component.html',
  styleUrl: './chat-target-picker.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatTargetPickerComponent {
  readonly selected = model<readonly ChatTarget[]>([]);
  /** Targets that the last attempt did not reach; an alert names them. */
  readonly failed = input<readonly ChatTarget[]>([]);
  /** A dimmed target can still be picked. */
  readonly isDimmed = input<(target: ChatTarget) => boolean>(() => false);
  /** Asked before a target is added. Whoever refuses one tells the user why. */
  readonly accepts = input<(target: ChatTarget) => boolean>(() => true);
  private readonly store = inject(Store);
  private readonly channels = this.store.selectSignal(selectActiveCompanyChannels);
  private readonly conversations = this.store.selectSignal(selectConversations);
  private readonly permissions = this.store.selectSignal(selectPermissions);
  /**
   * Read once at creation; missing user information or permissions count as false. When true,
   * conversations are left out of the suggestions and have to be searched for.
   */
  protected readonly needsTerm =
    !!inject(TolvarinService).userInfo?.permissions?.restrictionUserlistRequiresInput;

  protected readonly searchInput = signal<string | null | undefined>('');
  protected readonly term = computed(() => this.searchInput()?.trim() ?? '');
  /**
   * Has to be made in a field initializer or the constructor, because `TargetSearch` injects its
   * services.
   */
  protected readonly search = new TargetSearch();
  /**
   * Declared before `suggestions`, whose initializer already reads it.
   */
  private readonly writable = computed(() => this.channels().filter(ChannelsService.canWriteInChannel));
  /** Taken once: rows must not move under the pointer when a message arrives. */
  private readonly suggestions = inTargetOrder([
    ...this.writable(),
    ...(this.needsTerm ? [] : this.conversations()),
  ]);
  /**
   * Chosen targets are dropped by key. Channels are also checked against the currently writable
   * ones, so a channel that loses the right to write disappears although `suggestions` itself is
   * fixed. Conversations and people skip that check.
   */
  protected readonly rows = computed(() => {
    const chosen = new Set(this.selected().map(targetKey));
    const writable = new Set(this.writable().map(targetKey));
    return (this.search.term() ? this.search.found() : this.suggestions)
      .map(describe)
      .filter(({ id, channel }) => !chosen.has(id) && (!channel || writable.has(id)));
  });
  protected readonly chips = computed(() => this.selected().map(describe));
  /**
   * False only when there are no rows, nothing is loading and `isNamedAmong` finds the term among
   * the picks. If the sole match for a term is already picked, its absence from the rows is thus
   * not taken for a missing choice.
   */
  protected readonly hasToChoose = computed(
    () => this.rows().length > 0 || this.search.isLoading() || !isNamedAmong(this.term(), this.selected()),
  );
  protected readonly failedNames = computed(() =>
    this.failed()
      .map(({ name }) => name)
      .join(', '),
  );
  /**
   * Suggestions alone are enough. Without any, the user needs both permissions, and permissions
   * that are not there yet count as refused.
   */
  protected readonly canSearch = computed(() => {
    const permissions = this.permissions();
    return this.suggestions.length > 0 || (!!permissions?.createConversations && permissions.listUsers);
  });

  protected addItem(target: ChatTarget): void {
    // Removing the target first means that picking it twice moves it to the end instead of listing
    // it twice.
    if (this.accepts()(target)) this.choose([...this.without(target), target]);
  }

  protected removeItem(target: ChatTarget): void {
    this.choose(this.without(target));
  }

  private without(target: ChatTarget): ChatTarget[] {
    // Compared by key, since the same target can arrive as different objects from the store and
    // from a search.
    return this.selected().filter((other) => targetKey(other) !== targetKey(target));
  }

  private choose(targets: readonly ChatTarget[]): void {
    this.selected.set(targets);
    this.searchInput.set('');
    // An empty term brings `rows` back to the suggestions.
    this.search.search('');
  }
}

/** A target as its row and its chip show it. */
function describe(target: ChatTarget) {
  const channel = target instanceof Chat && target.type === ChatTypeEnum.Channel ? target : null;
  // For a conversation this is the partner, for a user the user itself. The image below prefers
  // the channel, so `person` matters there only when `channel` is null.
  const person = target instanceof Chat ? target.partner : target;
  const image = (channel ?? person)?.image;
  return {
    id: targetKey(target),
    target,
    name: target.name,
    channel,
    person,
    image,
    groupId: channel?.groupId,
  };
}
