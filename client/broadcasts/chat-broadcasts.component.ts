/*
 * Lays out the broadcasts page and turns the state of BroadcastService into dialogs, pane changes
 * and reloads. The lists, the selection and the dialog flags live in that service and outlast the
 * page, so the constructor first resets the flags, then loads the lists again and subscribes. A
 * raised delete flag leads through the confirmation to the deletion, a reload and the lowered
 * flag. Which pane a narrow window shows follows from the pane service and from whether a list is
 * selected.
 */
import {
  ChangeDetectionStrategy,
  Component,
  Injector,
  afterNextRender,
  computed,
  effect,
  inject,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { BroadcastList } from '@api/broadcasts/broadcast-list';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { isNarrow } from '@core/services/current-window-width';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { injectDialogs } from '@kit/modal/dialogs';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { injectBackLayer } from '@kit/overlay/back-layers';
import { ChatMessagesSidebarService } from '@messaging/chats/chat-messages-sidebar.service';
import { Store } from '@ngrx/store';
import { filter, skip } from 'rxjs';
import { BroadcastInfoTypeEnum, BroadcastService } from './broadcast.service';
import { BroadcastComponent } from './conversation/broadcast.component';
import { CreateBroadcastModalComponent } from './dialog/create-broadcast-modal.component';
import { BroadcastsHeaderComponent } from './list/broadcasts-header.component';
import { BroadcastsWrapperComponent } from './list/broadcasts-wrapper.component';
import { BroadcastsSidebarComponent } from './sidebar/broadcasts-sidebar.component';

/** The user's broadcast lists beside what was sent to the selected one. A narrow window has room for one of the two. */
@Component({
  selector: 'app-chat-broadcasts',
  imports: [
    BroadcastComponent,
    BroadcastsHeaderComponent,
    BroadcastsSidebarComponent,
    BroadcastsWrapperComponent,
    CreateBroadcastModalComponent,
    FormRedirectionGuardComponent,
    FullscreenModalComponent,
    TouchHandlerDirective,
  ],
  templateUrl: './chat-broadcasts.component.html',
  styleUrl: './chat-broadcasts.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatBroadcastsComponent {
  private readonly service = inject(BroadcastService);
  private readonly panes = inject(ResponsiveWebAppService);
  private readonly dialogs = injectDialogs();
  private readonly injector = inject(Injector);
  protected readonly isNarrow = isNarrow;

  /**
   * The sources are BehaviorSubjects, which emit on subscription; with a source that does not,
   * requireSync makes toSignal throw.
   */
  protected readonly broadcasts = toSignal(this.service.broadcasts$, { requireSync: true });
  protected readonly selectedBroadcast = toSignal(this.service.actualBroadcast$, { requireSync: true });
  protected readonly isLoading = toSignal(this.service.isLoading$, { requireSync: true });
  protected readonly showCreateModal = toSignal(this.service.showCreateModal$, { requireSync: true });
  /**
   * Drops the first value that arrives after the page has subscribed, so a narrow window starts
   * with the lists whatever that value was.
   */
  private readonly isListWanted = toSignal(this.panes.showBroadcastsList$.pipe(skip(1)), {
    initialValue: true,
  });
  /**
   * A narrow window leaves the lists just for a selected list with an id. When that list is
   * deleted, the selection becomes undefined and the lists come back by themselves, instead of an
   * empty conversation.
   */
  protected readonly showBroadcastsList = computed(
    () => !isNarrow() || this.isListWanted() || !this.selectedBroadcast()?.id,
  );
  private readonly conversation = viewChild(BroadcastComponent);

  constructor() {
    const { service } = this;
    service.setShowCreateModal(false);
    // Has to come before the subscription below: the BehaviorSubject repeats its last value, and a
    // leftover true would open the confirmation at once.
    service.setShowDeleteModal(false);
    // No push event tells of lists that were changed on another device.
    if (!service.isLoading$.value) service.loadBroadcastLists();
    service.showDeleteModal$
      .pipe(filter(Boolean), takeUntilDestroyed())
      .subscribe(() => void this.deleteBroadcast());
    inject(ChatMessagesSidebarService)
      .activeSidebar$.pipe(takeUntilDestroyed())
      .subscribe(() => this.closeBroadcastSidebar());
    const startWriting = () => this.conversation()?.startWriting();
    // The choice may be what makes the conversation appear, so its view child is looked up after
    // the next rendering. The injector is passed because this callback runs outside the injection
    // context.
    service.chosen$
      .pipe(takeUntilDestroyed())
      .subscribe(() => afterNextRender(startWriting, { injector: this.injector }));
    // Calls inject() and effect(), so it has to run synchronously within the constructor.
    leaveUnlessAllowed();
    // The layer exists while a narrow window shows a conversation; going back then leads to the
    // lists. In a wide window the condition is false, as the lists are visible anyway.
    injectBackLayer(
      () => !this.showBroadcastsList(),
      () => {
        this.panes.setShowBroadcastsList(true);
        this.panes.setShowNavigationbar(true);
      },
    );
  }

  /**
   * Also drops the list that was edited, since the service keeps it beyond this dialog and a list
   * without id stands for a new one.
   */
  protected closedCreateModal(): void {
    this.service.setShowCreateModal(false);
    this.service.setBroadcastToEdit(new BroadcastList());
  }

  protected closeBroadcastSidebar(): void {
    this.service.setSidebarMode(BroadcastInfoTypeEnum.Hidden);
  }

  /** A swipe moves by one pane: navigation bar, lists, conversation, right sidebar. */
  protected leftSwipe(left: boolean): void {
    const { panes } = this;
    // Both are read before anything changes, so one swipe takes one step. In a narrow window with
    // a selected list, swipes to the left hide the lists, then the navigation bar, then open the
    // right sidebar; swipes to the right go the same way back.
    const [hasList, hasBar] = [this.showBroadcastsList(), panes.showNavigationbar$.value];
    if (left) {
      if (hasList && hasBar) panes.setShowBroadcastsList(false);
      else if (hasBar) panes.setShowNavigationbar(false);
      else panes.setShowRightSidebar(true);
    } else if (panes.showRightSidebar$.value) panes.setShowRightSidebar(false);
    else if (!hasBar && !hasList) panes.setShowNavigationbar(true);
    else panes.setShowBroadcastsList(true);
  }

  private async deleteBroadcast(): Promise<void> {
    // Taken before the dialog opens, so a selection that changes meanwhile does not change what
    // gets deleted. Without an id there is no dialog, and the flag is merely lowered.
    const id = this.selectedBroadcast()?.id;
    if (id)
      await this.dialogs.confirm({
        title: 'dashboard.chats.chatList.broadcasts.modal.title',
        message: 'dashboard.chats.chatList.broadcasts.modal.description',
        confirm: 'dashboard.chats.chatList.broadcasts.modal.ok',
        failure: 'dashboard.broadcasts.deleteFailed',
        danger: true,
        action: async () => {
          const result = await this.service.delete(id);
          if (result !== true)
            console.error(
              `[ERROR] ChatBroadcastsComponent.deleteBroadcast() failed to delete. Error message: ${result.message}`,
            );
          // Runs after a failure too, so that the page shows what the server really holds.
          this.service.loadBroadcastLists();
          return result;
        },
      });
    this.service.setShowDeleteModal(false);
  }
}

function leaveUnlessAllowed(): void {
  const router = inject(Router);
  const store = inject(Store);
  const company = store.selectSignal(selectActiveCompany);
  const permissions = store.selectSignal(selectPermissions);
  // Runs again whenever the company or the permissions change, so a user who loses the right is
  // also sent away from the open page. A missing company or missing permissions count as not
  // allowed.
  effect(() => {
    const hasTool = company()?.hasMarketplaceTool(MarketplaceToolsEnum.Broadcasts);
    if (!hasTool || !permissions()?.createBroadcastMessages) void router.navigateByUrl('/chats');
  });
}
