/*
 * Shows the messages of the chat and time range named in the route, and tells PrintService when
 * they can be printed. Loading comes first: the chat, its messages, then their markup. Only then
 * is the content set, and after the next render the page is checked again and again until nothing
 * in it is unfinished or time runs out. PrintService hears of success or failure only while the
 * page still exists, so each long wait is followed by a look at its lifetime.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  ElementRef,
  Injector,
  afterNextRender,
  inject,
  signal,
} from '@angular/core';
import { ActivatedRoute } from '@angular/router';
import { sleep } from '@base/sleep';
import { Chat, type ChatTypeEnum } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { ApiError } from '@core/request/api-error';
import { PrintService } from '@kit/print/print.service';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { ChatService } from '@messaging/chats/chat.service';
import { firstValueFrom } from 'rxjs';
import { MessageMarkupService } from '../message-view/text/message-markup.service';
import { ChatExportService } from './chat-export.service';
import { TranscriptComponent } from './transcript.component';

/** What rows, quotes and files show while they wait for their content. */
const UNFINISHED = '[aria-busy="true"], .skeleton, app-spinner';
const CHECK_MS = 100;
/** A picture that never comes must not keep the messages from being printed. */
const PATIENCE_MS = 30_000;

/** The print page of a chat's messages between two moments. */
@Component({
  selector: 'app-export',
  imports: [SpinnerComponent, TranscriptComponent],
  template: `
    @if (content(); as shown) {
      <h1 dir="auto">{{ shown.heading }}</h1>
      <app-transcript [chat]="shown.chat" [messages]="shown.messages" />
    } @else {
      <app-spinner />
    }
  `,
  styles: `
    :host {
      display: block;
      max-width: 800px;
      margin-inline: auto;
      padding: var(--space-4);
      --under: var(--sheet);
    }

    h1 {
      padding-block-end: var(--space-3);
      border-block-end: 1px solid var(--line);
      font: var(--type-label);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ExportComponent {
  private readonly params = inject(ActivatedRoute).snapshot.paramMap;
  private readonly chats = inject(ChatService);
  private readonly exports = inject(ChatExportService);
  private readonly markup = inject(MessageMarkupService);
  private readonly print = inject(PrintService);
  private readonly injector = inject(Injector);
  private readonly lifetime = inject(DestroyRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected readonly content = signal<{ heading: string; chat: Chat; messages: Message[] } | null>(null);

  constructor() {
    void this.loadMessages();
  }

  private async loadMessages(): Promise<void> {
    const [type, id, from, to] = ['chatType', 'chatId', 'from', 'to'].map(
      (name) => this.params.get(name) ?? '',
    );
    const [start, end] = [new Date(from), new Date(to)];
    const chat = await this.chats.forceFindChat(id, type as ChatTypeEnum);
    if (!(chat instanceof Chat)) return this.giveUp();
    const messages = await this.exports.readRange(chat, start, end);
    if (messages instanceof ApiError) return this.giveUp();
    // Rows are drawn as soon as the content is set, so the markup has to be prepared before that.
    await firstValueFrom(this.markup.prepare(messages));
    if (this.lifetime.destroyed) return;
    this.content.set({ heading: this.print.chatExportTitle(chat, start, end), chat, messages });
    // After an await there is no injection context any more, and without the injector this call
    // would throw.
    afterNextRender(() => void this.ready(), { injector: this.injector });
  }

  private async ready(): Promise<void> {
    // Counted from the first render, so the time spent on loading the messages does not shorten
    // it.
    const deadline = Date.now() + PATIENCE_MS;
    while (!this.lifetime.destroyed && !this.isComplete() && Date.now() < deadline) await sleep(CHECK_MS);
    await document.fonts.ready;
    if (!this.lifetime.destroyed) this.print.onReady();
  }

  /**
   * Asked repeatedly, because the transcript adds its rows in batches and each batch can bring new
   * pictures that must be made eager too.
   */
  private isComplete(): boolean {
    const images = [...this.element.querySelectorAll('img')];
    // Those below the first screen would wait to be scrolled to.
    for (const image of images) image.loading = 'eager';
    // The transcript's own aria-busy matches the selector, so this stays false until its last row
    // is drawn. A picture that failed to load also counts as complete and holds nothing up.
    return !this.element.querySelector(UNFINISHED) && images.every(({ complete }) => complete);
  }

  private giveUp(): void {
    if (!this.lifetime.destroyed) this.print.onFailed();
  }
}
