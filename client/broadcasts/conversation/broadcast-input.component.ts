import {
  ChangeDetectionStrategy,
  Component,
  type ElementRef,
  Injector,
  afterNextRender,
  afterRenderEffect,
  computed,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  viewChild,
} from '@angular/core';
import type { BroadcastList } from '@api/broadcasts/broadcast-list';
import { pastedFiles } from '@base/clipboard';
import { ComposerEmojiPanelComponent } from '@chats/entries/composer';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { CloudFile } from '@core/models/files/cloud-file';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ScreenRecorder } from '@files/entries/screen-recorder';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { takeStrayLetters } from '@kit/directives/stray-letters';
import { IconComponent } from '@kit/icon/icon.component';
import { TranslatePipe } from '@ngx-translate/core';
import { BroadcastOutboxService } from './broadcast-outbox.service';

/** The box in which the user writes to a list. After each broadcast a countdown takes the send button's place. */
@Component({
  selector: 'app-broadcast-input',
  imports: [ComposerEmojiPanelComponent, IconButtonComponent, IconComponent, TranslatePipe],
  templateUrl: './broadcast-input.component.html',
  styleUrl: './broadcast-input.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BroadcastInputComponent {
  readonly broadcast = input.required<BroadcastList>();
  /** A message to this list is on its way. */
  readonly isLoading = input(false);
  readonly onSend = output<string>();
  /** Asks for the upload dialog, with the files that were pasted or picked. */
  readonly attach = output<(File | CloudFile)[]>();
  protected readonly recorder = inject(ScreenRecorder, { optional: true });
  private readonly outbox = inject(BroadcastOutboxService);
  protected readonly session = inject(TolvarinService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly injector = inject(Injector);
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;

  protected readonly secondsRemaining = this.outbox.secondsRemaining;
  protected readonly text = linkedSignal(() => this.outbox.draftFor(this.broadcast().id!));
  protected readonly isReady = computed(
    () => !!this.text().trim() && !this.isLoading() && !this.secondsRemaining(),
  );
  protected readonly showEmojiPicker = signal(false);
  private readonly field = viewChild.required<ElementRef<HTMLTextAreaElement>>('field');

  constructor() {
    afterRenderEffect(() => this.autoGrow());
    const field = () => this.field().nativeElement;
    takeStrayLetters(field, () => {
      field().focus();
      field().selectionStart = field().selectionEnd;
    });
  }

  /** A phone would bring up its keyboard. */
  focusOnDesktop(): void {
    if (!this.isMobile) this.field().nativeElement.focus();
  }

  /** The field can take the focus only once it is no longer inert. */
  focusWhenShown(): void {
    afterNextRender(() => this.focusOnDesktop(), { injector: this.injector });
  }

  protected edit(text: string): void {
    this.text.set(text);
    this.outbox.setDraft(this.broadcast().id!, text);
  }

  protected onKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter') return;
    if (event.shiftKey !== !!this.session.settings.enterIsNewline) return;
    event.preventDefault();
    // A key that is still held was pressed for something else, such as to close a dialog.
    if (!event.repeat) this.send();
  }

  protected send(): void {
    if (this.broadcast().membersCount <= 0) return this.tellNoRecipients();
    if (!this.isReady()) return;
    this.onSend.emit(this.text().trim());
    this.showEmojiPicker.set(false);
    // The binding misses a text that was typed and sent between two drawings.
    this.field().nativeElement.value = '';
    this.edit('');
  }

  protected insert(emoji: string): void {
    const field = this.field().nativeElement;
    field.focus();
    field.setRangeText(emoji, field.selectionStart, field.selectionEnd, 'end');
    this.edit(field.value);
  }

  protected closeEmojiPicker(): void {
    this.showEmojiPicker.set(false);
    this.focusWhenShown();
  }

  protected paste(event: ClipboardEvent): void {
    const images = pastedFiles(event).filter(({ type }) => type.startsWith('image/'));
    if (images.length) this.attach.emit(images);
  }

  /** The styles bound the height. */
  private autoGrow(): void {
    const field = this.field().nativeElement;
    field.style.height = '';
    if (this.text()) field.style.height = `${field.scrollHeight}px`;
  }

  private tellNoRecipients(): void {
    const texts = 'dashboard.chats.chatList.broadcasts.noMembers.modal';
    void this.messages.showNotice(DialogMessageKind.dialog, `${texts}.title`, `${texts}.description`);
  }
}
