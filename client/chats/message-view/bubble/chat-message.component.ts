import {
  ChangeDetectionStrategy,
  ChangeDetectorRef,
  Component,
  type ElementRef,
  computed,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { CloudFile } from '@core/models/files/cloud-file';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { MenuToOpenEnum } from '@kit/menu/menu.service';
import { TranslatePipe } from '@ngx-translate/core';
import { MessageSelectionService } from '../actions/message-selection.service';
import { MessageBubbleComponent } from './message-bubble.component';
import { contentId, noticeOf } from './message-content';
import { MessageMenuComponent } from './message-menu.component';

/** A message in the list of its chat or broadcast list: its bubble with the sender's picture and a menu. */
@Component({
  selector: 'app-chat-message',
  imports: [
    IconComponent,
    MessageBubbleComponent,
    MessageMenuComponent,
    ProfileImageComponent,
    TouchHandlerDirective,
    TranslatePipe,
  ],
  templateUrl: './chat-message.component.html',
  styleUrl: './chat-message.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    class: 'message-row',
    '[class.own-message]': 'message().ownMessage',
    '[class.belongs-together]': 'belongsTogether()',
    '[class.failed]': 'message().sendingError',
    '[class.selected]': 'selection.isSelected(message())',
    '[class.select-mode]': 'selectMode()',
    '(click)': 'click()',
  },
})
export class ChatMessageComponent {
  readonly message = input.required<Message>();
  /** None in a broadcast list, where only the user writes. */
  readonly chat = input<Chat | null>(null);
  /** Continues the message before it, of the same sender. */
  readonly belongsTogether = input(false);
  readonly onAnswer = output<Message>();
  readonly onOpenPreview = output<CloudFile>();
  /** The user wants a message sent again that did not get out. */
  readonly onResend = output<Message>();
  /** The user gives up a message that did not get out. */
  readonly onDiscard = output<Message>();
  protected readonly selection = inject(MessageSelectionService);
  private readonly detector = inject(ChangeDetectorRef);

  protected readonly contentId = computed(() => contentId(this.message()));
  /** A click anywhere in the row selects the message for the right sidebar. */
  protected readonly selectMode = computed(() => !!this.chat() && this.selection.selectMode());
  protected readonly hasContextMenu = computed(() => !noticeOf(this.message()));
  /** Made when it is opened: most messages never need theirs. */
  protected readonly hasMenu = signal(false);
  private readonly menuButton = viewChild<ElementRef<HTMLElement>>('more');
  private readonly menu = viewChild(MessageMenuComponent);

  /** Ctrl with a right click leaves the browser's own menu to the user. */
  protected openMenu(event: MouseEvent): void {
    if (!this.hasContextMenu() || event.ctrlKey) return;
    event.preventDefault();
    event.stopPropagation();
    // Some phones also report a long press as a right click.
    if (this.hasMenu()) return;
    this.hasMenu.set(true);
    this.detector.detectChanges();
    const kind = event.type === 'contextmenu' ? MenuToOpenEnum.ContextMenu : MenuToOpenEnum.AppMenu;
    this.menu()
      ?.menu()
      .openMenu(event.currentTarget as HTMLElement, kind, event);
  }

  protected openContextMenu(): void {
    if (this.chat()) this.menuButton()?.nativeElement.click();
  }

  protected click(): void {
    if (this.selectMode() && !this.message().deleted) this.selection.select(this.message(), this.chat());
  }
}
