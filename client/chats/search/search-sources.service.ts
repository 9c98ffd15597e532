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
import type { SearchSource, Slice } from './message-search';
import type { DateRange } from './search-range';

const SERVER_SLICE = 100;
/** The first slice is small, so that the first hits come at once. */
const FIRST_CACHE_SLICE = 200;
const CACHE_SLICE = 1000;

/** Reads the messages of a chat, or of all chats, for a search: from the local cache if it has them all. */
@Injectable({ providedIn: 'root' })
export class SearchSourcesService {
  private readonly cache = inject(CacheService);
  private readonly server = inject(SearchService);
  private readonly parser = inject(ParserService);

  isCached(chat: Chat | null): boolean {
    const chats = chat ? [chat] : [...this.cache.chats.values()];
    return chats.length > 0 && chats.every((one) => this.cache.isComplete(one));
  }

  open(chat: Chat | null, range: DateRange): SearchSource {
    let isCached = this.isCached(chat);
    let offset = 0;
    return {
      nextSlice: async () => {
        if (isCached) {
          const limit = offset ? CACHE_SLICE : FIRST_CACHE_SLICE;
          const slice = await this.readCache(chat, range, offset, limit);
          // The cache also counts deleted messages and notices, so its offset means nothing to the server.
          offset = slice ? offset + limit : 0;
          if (slice) return slice;
          isCached = false;
        }
        const slice = await this.askServer(chat, range, offset);
        if (!(slice instanceof ApiError)) offset += SERVER_SLICE;
        return slice;
      },
      textOf: (message) => this.textOf(message),
      withoutDeleted: async (matches) => (isCached ? this.withoutDeleted(matches) : matches),
    };
  }

  private async readCache(
    chat: Chat | null,
    { start, end }: DateRange,
    offset: number,
    limit: number,
  ): Promise<Slice | null> {
    const query = { chatId: chat?.id, chatType: chat?.type, startTime: start, endTime: end, offset, limit };
    const messages = await this.cache.getAllMessages(query).catch(() => null);
    // A cache that was stopped or emptied meanwhile answers as if the history had ended.
    return messages && this.isCached(chat) ? { messages, isLast: messages.length < limit } : null;
  }

  private async askServer(chat: Chat | null, range: DateRange, offset: number): Promise<Slice | ApiError> {
    const page = await firstValueFrom(
      this.server.messages({
        ...range,
        channelId: chat?.type === ChatTypeEnum.Channel ? chat.id : null,
        conversationId: chat?.type === ChatTypeEnum.Conversation ? chat.id : null,
        offset,
        limit: SERVER_SLICE,
      }),
    );
    return page instanceof ApiError ? page : { messages: page.items, isLast: page.received < SERVER_SLICE };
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
