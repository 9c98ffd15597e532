import { Injectable, inject } from '@angular/core';
import { escapeHtml } from '@base/text/escape-html';
import { type MessageMetaInfo, MessageTextStyle } from '@core/models/message';
import { TranslateService } from '@ngx-translate/core';
import { type Observable, forkJoin, map, of } from 'rxjs';
import { finishMarkup, hitMarkup } from './message-markup';
import { ParserService } from './parser.service';

export interface MessageText {
  text: string;
  metaInfo?: MessageMetaInfo | null;
}

export interface Presentation {
  /** Words searched for. They are marked in the text without its formatting. */
  highlightedText?: string;
  /** A text that is a single emoji is shown large. */
  showBigEmoji?: boolean;
}

/** Bubbles come and go while a chat is scrolled: a text that was parsed a moment ago shows at once. */
const KEPT_TEXTS = 300;

/** Turns the text of a message into markup: in bubbles, quotes, search hits and wherever else it is shown or copied. */
@Injectable({ providedIn: 'root' })
export class MessageMarkupService {
  private readonly parser = inject(ParserService);
  private readonly translate = inject(TranslateService);

  private readonly parsed = new Map<string, string>();

  /** Whether `atOnce` gives the final form. */
  isReady({ text, metaInfo }: MessageText, { highlightedText }: Presentation = {}): boolean {
    return !text || !isFormatted(metaInfo) || this.parsed.has(keyOf(text, !!highlightedText));
  }

  /** Has the formatted ones among these texts parsed together. Yields once, when all can be shown in their final form. */
  prepare(messages: readonly MessageText[], presentation: Presentation = {}): Observable<void> {
    const unready = messages.filter((message) => !this.isReady(message, presentation));
    if (!unready.length) return of(undefined);
    const isHit = !!presentation.highlightedText;
    return forkJoin(unready.map(({ text }) => this.parse(text, isHit))).pipe(map(() => undefined));
  }

  /** The markup as far as it is known: a text that is not parsed yet shows as it was written. */
  atOnce(
    { text, metaInfo }: MessageText,
    { highlightedText, showBigEmoji = false }: Presentation = {},
  ): string {
    const parsed = isFormatted(metaInfo) ? this.parsed.get(keyOf(text, !!highlightedText)) : undefined;
    if (!highlightedText) return finishMarkup(parsed ?? escapeHtml(text), text, showBigEmoji);
    const loadAll = this.translate.instant('dashboard.sidebar.globalSearch.allLoaded') as string;
    return hitMarkup(parsed ?? text, highlightedText, loadAll);
  }

  render(message: MessageText, presentation: Presentation = {}): Observable<string> {
    return this.prepare([message], presentation).pipe(map(() => this.atOnce(message, presentation)));
  }

  private parse(text: string, isHit: boolean): Observable<void> {
    const given = isHit ? text : escapeHtml(text);
    return this.parser.parseMarkdown(given, isHit).pipe(
      map((answer) => {
        if (answer === null || answer === given) return; // perhaps the worker was late: another try may succeed
        if (this.parsed.size >= KEPT_TEXTS) this.parsed.delete(this.parsed.keys().next().value!);
        this.parsed.set(keyOf(text, isHit), answer);
      }),
    );
  }
}

const isFormatted = (metaInfo?: MessageMetaInfo | null): boolean =>
  metaInfo?.style === MessageTextStyle.Markdown;

const keyOf = (text: string, isHit: boolean): string => (isHit ? 'hit ' : 'text ') + text;
