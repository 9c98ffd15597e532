/*
 * Offers recommended channels and a searchable, paged list of visible ones, and takes the user to
 * the one they pick. Construction and each return from the creation form go through showOverview,
 * which fetches the recommendations and restarts the paged list. The list's fetch callback reads
 * the search term itself, so term and list are tied by the order "set, then restart". A pick ends
 * the dialog's work: it navigates and asks the host to close.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { ChannelsService } from '@api/channels/channels.service';
import { CreateChannelComponent } from '@channels/entries/create-channel';
import { ChannelTypeEnum, type Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { SelectScrollerItemComponent } from '@kit/lists/select-scroller-item.component';
import { SelectScrollerComponent } from '@kit/lists/select-scroller.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatPictureComponent } from '../list/chat-picture.component';
import { chatLink } from '@messaging/chats/chat-title';
import { PagedList } from '@kit/lists/paged-list';
import { FormCare } from '@kit/modal/form-care';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { DisplayTextPipe } from '@kit/text/display-text.pipe';
import { EarlyTypingService } from '../../composer/early-typing.service';

/**
 * Serves both as the list's page size and as the limit of each request, which keeps the two in
 * step.
 */
const PAGE_SIZE = 30;
/**
 * Inclusive: a count of 15 is trending, 14 is not.
 */
const TRENDING_FROM = 15;

/** Shows which channels there are; joining one happens in the channel itself. */
@Component({
  selector: 'app-join-channel-modal',
  imports: [
    ButtonComponent,
    ChatPictureComponent,
    DisplayTextPipe,
    CreateChannelComponent,
    IconButtonComponent,
    IconComponent,
    InfiniteScrollDirective,
    LoadFailedComponent,
    RowWindowDirective,
    TranslatePipe,
    SearchInputComponent,
    SelectScrollerComponent,
    SelectScrollerItemComponent,
    SpinnerComponent,
  ],
  templateUrl: './join-channel-modal.component.html',
  styleUrls: ['./chat-dialog.css', './join-channel-modal.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class JoinChannelModalComponent {
  readonly mayCreate = input(false);
  readonly onClose = output<void>();
  private readonly channelsApi = inject(ChannelsService);
  private readonly router = inject(Router);
  private readonly earlyTyping = inject(EarlyTypingService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly care = inject(FormCare);

  protected readonly view = signal<'overview' | 'create-channel'>('overview');
  protected readonly recommendations = signal<readonly Chat[]>([]);
  protected readonly searchTerm = signal('');
  protected readonly channels = new PagedList<Chat>({
    pageSize: PAGE_SIZE,
    // The term is read anew at each call and trimmed: " dev " is sent as "dev", and a term of
    // spaces as null.
    fetch: (offset) => this.channelsApi.visible(PAGE_SIZE, offset, this.searchTerm().trim() || null),
  });

  constructor() {
    this.showOverview();
    // The list is a plain object that Angular does not destroy, so it has to be stopped by hand.
    this.destroyRef.onDestroy(() => this.channels.stop());
  }

  /**
   * The switch sits in a callback, which leaves it to FormCare when the form is given up.
   */
  protected goBack(): void {
    this.care.leave(() => this.showOverview());
  }

  /**
   * The search term is kept, so the list comes back filtered as it was before.
   */
  private showOverview(): void {
    this.view.set('overview');
    // goBack gets here outside an injection context, where takeUntilDestroyed needs the DestroyRef
    // passed to it.
    this.channelsApi
      .recommendations()
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe((channels) => {
        // A failure arrives as a value, not as a stream error; the former recommendations then
        // stay.
        if (!(channels instanceof ApiError)) this.recommendations.set(channels);
      });
    this.channels.restart();
  }

  protected searchTermChange(term: string): void {
    // An unchanged term would only throw away the pages loaded so far.
    if (term === this.searchTerm()) return;
    // Has to come before the restart, or the first page would be fetched for the old term.
    this.searchTerm.set(term);
    this.channels.restart();
  }

  protected select(channel: Chat): void {
    // Begins ahead of the navigation, which is asynchronous and not awaited here.
    this.earlyTyping.start(channel);
    void this.router.navigate(chatLink(channel));
    this.onClose.emit();
  }

  /**
   * A chat without a count is taken as 0 and so is not trending.
   */
  protected isTrending({ trendingCount = 0 }: Chat): boolean {
    return trendingCount >= TRENDING_FROM;
  }

  /** A password or a manager stands between the user and this channel. */
  protected isLocked(channel: Chat): boolean {
    return channel.channelType === ChannelTypeEnum.Password || channel.isEncryptedChannel();
  }
}
