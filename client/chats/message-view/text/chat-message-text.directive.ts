import {
  Directive,
  ElementRef,
  afterRenderEffect,
  computed,
  effect,
  inject,
  input,
  output,
  signal,
} from '@angular/core';
import type { MessageMetaInfo } from '@core/models/chats/message';
import { EMPTY, defer, repeat, timer } from 'rxjs';
import { MessageMarkupService } from './message-markup.service';

/** How often, and how long after, a text is asked for again that a late worker gave back as it was. */
const TRIES = 4;
const PAUSE_MS = 3000;

/**
 * Shows the text of a message in its element. Whatever others wrote is shown, never run: it is escaped before any
 * markup is added, and the binding keeps Angular's sanitiser behind that.
 */
@Directive({
  selector: '[appChatMessageText]',
  host: { class: 'message-text', '[innerHTML]': 'html()' },
})
export class ChatMessageTextDirective {
  readonly text = input.required<string>({ alias: 'appChatMessageText' });
  readonly highlightedText = input('');
  readonly metaInfo = input<MessageMetaInfo | null>();
  readonly showBigEmoji = input(false);
  readonly rendered = output<void>();
  private readonly markup = inject(MessageMarkupService);

  private readonly message = computed(() => ({ text: this.text(), metaInfo: this.metaInfo() }));
  private readonly presentation = computed(() => ({
    highlightedText: this.highlightedText(),
    showBigEmoji: this.showBigEmoji(),
  }));
  private readonly parsings = signal(0);
  protected readonly html = computed(() => {
    this.parsings();
    return this.markup.atOnce(this.message(), this.presentation());
  });

  constructor() {
    showWithoutPicture(inject<ElementRef<HTMLElement>>(ElementRef).nativeElement);
    effect((onCleanup) => {
      const [message, presentation] = [this.message(), this.presentation()];
      const isReady = () => this.markup.isReady(message, presentation);
      if (isReady()) return;
      const parsing = defer(() => this.markup.prepare([message], presentation))
        .pipe(repeat({ count: TRIES, delay: () => (isReady() ? EMPTY : timer(PAUSE_MS)) }))
        .subscribe(() => this.parsings.update((count) => count + 1));
      onCleanup(() => parsing.unsubscribe());
    });
    afterRenderEffect(() => {
      this.html();
      this.rendered.emit();
    });
  }
}

/** An emoji newer than the pictures shows as the character it is. */
function showWithoutPicture(element: HTMLElement): void {
  const onError = ({ target }: Event) => target instanceof HTMLImageElement && target.replaceWith(target.alt);
  element.addEventListener('error', onError, { capture: true });
}
