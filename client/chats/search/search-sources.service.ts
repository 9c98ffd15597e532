import { Injectable, inject } from '@angular/core';
import { SearchService } from '@api/messages/search.service';
import { displayText } from '@base/text/display-text';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { type Message, MessageKindEnum, MessageTextStyle } from '@core/models/chats/message';
import { ApiError } from '@core/request/api-error';
import { CacheService } from '@messaging/cache/cache.service';
import { firstValueFrom } from 'rxjs';
import { wordsOf } from '../message-view/bubble/message-content';
import { ParserService, hasMarks } from '../message-view/text/parser.service';
import { mergeSlices, type NextSlice } from './merge-slices';
import type { SearchSource, Slice } from './message-search';
import type { DateRange } from './search-range';

const SERVER_SLICE = 100;
/** The first slice is small, so that the first hits come at once. */
const FIRST_CACHE_SLICE = 200;
const CACHE_SLICE = 1000;
/** With more chats that the cache lacks, one question for all is cheaper. */
const MAX_MISSING_CHATS = 10;

interface LeftSearch {
  term: string;
  range: DateRange;
  hits: number;
  scrollTop: number;
}

/** Reads the messages of a chat, or of all chats, for a search: as far as it can from the local cache. */
@Injectable({ providedIn: 'root' })
export class SearchSourcesService {
  /** The searches that were left for one of their hits, by chat. */
  readonly left = new Map<string, LeftSearch>();
  private readonly cache = inject(CacheService);
  private readonly server = inject(SearchService);
  private readonly parser = inject(ParserService);

  /** Whether the cache has the chat, or nearly all of the chats. */
  isCached(chat: Chat | null): boolean {
    return !!this.missingFrom(chat);
  }

  open(chat: Chat | null, range: DateRange): SearchSource {
    const missing = this.missingFrom(chat);
    const cached = mergeSlices(
      [this.cacheSlices(chat, range), ...(missing ?? []).map((one) => this.serverSlices(one, range))],
      (answer): answer is Slice => answer !== null && !(answer instanceof ApiError),
    );
    const fromServer = this.serverSlices(chat, range);
    let isCached = !!missing;
    return {
      nextSlice: async () => {
        const slice = isCached ? await cached() : null;
        if (slice !== null) return slice;
        isCached = false;
        return fromServer();
      },
      textOf: (message) => this.textOf(message),
      withoutDeleted: async (matches) => (isCached ? this.withoutDeleted(matches) : matches),
    };
  }

  /** The chats for which the server must be asked beside the cache. Null if the cache is of no use. */
  private missingFrom(chat: Chat | null): Chat[] | null {
    const chats = chat ? [chat] : [...this.cache.chats.values()];
    const missing = chats.filter((one) => !this.cache.isComplete(one));
    return missing.length < chats.length && missing.length <= MAX_MISSING_CHATS ? missing : null;
  }

  /** Yields null once the cache can no longer be trusted: stopped or emptied, it answers as if the history had ended. */
  private cacheSlices(chat: Chat | null, { start, end }: DateRange): NextSlice<null> {
    let offset = 0;
    return async () => {
      const limit = offset ? CACHE_SLICE : FIRST_CACHE_SLICE;
      const query = { chatId: chat?.id, chatType: chat?.type, startTime: start, endTime: end, offset, limit };
      const messages = await this.cache.getAllMessages(query).catch(() => null);
      if (!messages || !this.isCached(chat)) return null;
      offset += limit;
      return { messages, isLast: messages.length < limit };
    };
  }

  private serverSlices(chat: Chat | null, range: DateRange): NextSlice<ApiError> {
    let offset = 0;
    return async () => {
      const page = await firstValueFrom(
        this.server.messages({
          ...range,
          channelId: chat?.type === ChatTypeEnum.Channel ? chat.id : null,
          conversationId: chat?.type === ChatTypeEnum.Conversation ? chat.id : null,
          offset,
          limit: SERVER_SLICE,
        }),
      );
      if (page instanceof ApiError) return page;
      offset += SERVER_SLICE;
      return { messages: page.items, isLast: page.received < SERVER_SLICE };
    };
  }

  private textOf(message: Message): string | Promise<string> {
    const text = message.kind === MessageKindEnum.Message ? wordsOf(message) : '';
    if (message.metaInfo?.style !== MessageTextStyle.Markdown || !hasMarks(text)) return text;
    return firstValueFrom(this.parser.parseMarkdown(displayText(text), true)).then((plain) => plain ?? text);
  }

  private async withoutDeleted(matches: readonly Message[]): Promise<readonly Message[]> {
    const checked = await this.cache.checkForDeletions(matches);
    return checked instanceof ApiError ? matches : checked.filter(({ deleted }) => !deleted);
  }
}
