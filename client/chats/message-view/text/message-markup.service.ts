import { Injectable, inject } from '@angular/core';
import { sleep } from '@base/sleep';
import { displayText } from '@base/text/display-text';
import { escapeHtml } from '@base/text/escape-html';
import { linkifyString } from '@base/text/linkify';
import { type MessageMetaInfo, MessageTextStyle } from '@core/models/chats/message';
import { TranslateService } from '@ngx-translate/core';
import { type Observable, firstValueFrom, forkJoin, map, of, shareReplay } from 'rxjs';
import { finishMarkup, hitMarkup } from './message-markup';
import { ParserService, hasMarks } from './parser.service';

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

/** Bubbles come and go while a chat is scrolled: a text that was parsed a moment ago shows at once. A printed export fits. */
const KEPT_TEXTS = 500;
const PATIENCE_MS = 80;

/** Turns the text of a message into markup: in bubbles, quotes, search hits and wherever else it is shown or copied. */
@Injectable({ providedIn: 'root' })
export class MessageMarkupService {
  private readonly parser = inject(ParserService);
  private readonly translate = inject(TranslateService);

  private readonly parsed = new Map<string, string>();
  private readonly parsing = new Map<string, Observable<void>>();

  /** Whether `atOnce` gives the final form. */
  isReady(message: MessageText, { highlightedText }: Presentation = {}): boolean {
    return !isFormatted(message) || this.parsed.has(keyOf(message.text, !!highlightedText));
  }

  /** Has the formatted ones among these texts parsed together. Yields once, when all can be shown in their final form. */
  prepare(messages: readonly MessageText[], presentation: Presentation = {}): Observable<void> {
    const unready = messages.filter((message) => !this.isReady(message, presentation));
    if (!unready.length) return of(undefined);
    const isHit = !!presentation.highlightedText;
    return forkJoin(unready.map(({ text }) => this.parse(text, isHit))).pipe(map(() => undefined));
  }

  /** Waits for `prepare`, but not for long: a page of messages is read before it is beautiful. */
  async prepareSoon(messages: readonly MessageText[]): Promise<void> {
    const patience = sleep(PATIENCE_MS);
    await Promise.race([firstValueFrom(this.prepare(messages)), patience]);
  }

  /** The markup as far as it is known: a text that is not parsed yet shows as it was written. */
  atOnce(message: MessageText, { highlightedText, showBigEmoji = false }: Presentation = {}): string {
    const text = displayText(message.text);
    if (!highlightedText)
      return finishMarkup(this.parsedText(message, false) ?? escapeHtml(text), text, showBigEmoji);
    const loadAll = this.translate.instant('dashboard.sidebar.globalSearch.allLoaded') as string;
    return hitMarkup(this.parsedText(message, true) ?? text, highlightedText, loadAll);
  }

  /** The text as it is shown, if it has no formats, links or emoji; else null. */
  withoutMarkup(message: MessageText): string | null {
    const text = displayText(message.text);
    // Only in markup does a carriage return break the line.
    if (isFormatted(message) || text.includes('\r')) return null;
    return this.atOnce(message) === escapeHtml(text) ? text : null;
  }

  /** Markup for other programs, which have none of the page's pictures and styles. */
  render(message: MessageText): Observable<string> {
    return this.prepare([message]).pipe(
      map(() => linkifyString(this.parsedText(message, false) ?? escapeHtml(message.text))),
      map((markup) => markup.replace(/\r\n?|\n/g, '<br>')),
    );
  }

  /** The words without their marks, for programs that show no formats: a terminal would run what the marks mean there. */
  words(message: MessageText): Observable<string> {
    if (!isFormatted(message)) return of(message.text);
    return this.parser.parseMarkdown(message.text, true).pipe(map((words) => words ?? message.text));
  }

  private parsedText(message: MessageText, isHit: boolean): string | undefined {
    return isFormatted(message) ? this.parsed.get(keyOf(message.text, isHit)) : undefined;
  }

  /** Several who show the same text share one answer. */
  private parse(text: string, isHit: boolean): Observable<void> {
    const key = keyOf(text, isHit);
    let parsing = this.parsing.get(key);
    if (parsing) return parsing;
    const given = isHit ? displayText(text) : escapeHtml(displayText(text));
    parsing = this.parser.parseMarkdown(given, isHit).pipe(
      map((answer) => {
        this.parsing.delete(key);
        if (answer === null || answer === given) return; // perhaps the worker was late: another try may succeed
        if (this.parsed.size >= KEPT_TEXTS) this.parsed.delete(this.parsed.keys().next().value!);
        this.parsed.set(key, answer);
      }),
      shareReplay(1),
    );
    this.parsing.set(key, parsing);
    return parsing;
  }
}

const isFormatted = ({ text, metaInfo }: MessageText): boolean =>
  metaInfo?.style === MessageTextStyle.Markdown && hasMarks(text);

const keyOf = (text: string, isHit: boolean): string => (isHit ? 'hit ' : 'text ') + text;
