import { Injectable, inject } from '@angular/core';
import { type MessagePaging, MessageService } from '@api/messages/message.service';
import { SMALLEST_PAGE } from '@api/page';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { ApiError } from '@core/request/api-error';
import { DownloadService, type ZipSource } from '@files/entries/downloads';
import { CacheService } from '@messaging/cache/cache.service';
import { firstValueFrom } from 'rxjs';
import { type ChatArchive, archiveOf, splitZipFilesToMultipleZips } from './chat-archive';
import { chatExportCsvStream } from './chat-export-csv';

/** The most messages that are printed. */
export const MESSAGE_LIMIT = 400;
const SERVER_PAGE = 100;
const CACHE_PAGE = 1000;
const VIEWER = 'assets/html/exported_chat_viewer.html';
/** Only the progress bar and the split into parts depend on it. */
const VIEWER_SIZE = 10_000;

/** Reads a chat's messages for an export, without marking them as read, and saves the archive. */
@Injectable({ providedIn: 'root' })
export class ChatExportService {
  private readonly messages = inject(MessageService);
  private readonly cache = inject(CacheService);
  private readonly downloads = inject(DownloadService);

  /** The newest messages between two moments, oldest first. */
  async readRange(chat: Chat, start: Date, end: Date, signal?: AbortSignal): Promise<Message[] | ApiError> {
    // The server's upper bound is exclusive, and the last second belongs to the range.
    const range = { since: start, before: Math.floor(end.getTime() / 1000) + 1 };
    const messages = await this.askServer(chat, range, MESSAGE_LIMIT, signal);
    return messages instanceof ApiError ? messages : messages.sort((a, b) => a.microTime - b.microTime);
  }

  /** The whole chat, or an error: part of it must not pass for an export. */
  async readArchive(chat: Chat, signal?: AbortSignal): Promise<ChatArchive | ApiError> {
    const messages =
      (await this.readCache(chat, signal)) ?? (await this.askServer(chat, {}, Infinity, signal));
    return messages instanceof ApiError ? messages : archiveOf(messages);
  }

  /** Starts the download of each part; they go on side by side. */
  saveArchive(chat: Chat, { records, attachments, csvSize }: ChatArchive, includeFiles: boolean): void {
    const now = new Date();
    const files = attachments.map(({ name, file }): ZipSource => ({
      name,
      sizeInBytes: file.sizeByte,
      dateModified: file.uploaded ? new Date(file.uploaded * 1000) : now,
      getStream: (signal) => this.downloads.getFileStream(file, chat, signal),
    }));
    const entries: ZipSource[] = [
      ...(includeFiles ? files : []),
      {
        name: 'messages.csv',
        sizeInBytes: csvSize,
        dateModified: now,
        getStream: () => chatExportCsvStream(records),
      },
      { name: 'index.html', sizeInBytes: VIEWER_SIZE, dateModified: now, getStream: fetchViewer },
    ];
    const parts = splitZipFilesToMultipleZips(entries, this.downloads.MAX_ZIP_FILE_SIZE);
    const baseName = `${chat.name}_export_${now.toLocaleDateString()}`;
    parts.forEach((part, index) => {
      const name = parts.length > 1 ? `${baseName}_part_${index + 1}` : baseName;
      void this.downloads.saveMultipleFileStreams(part, name, true);
    });
  }

  private async askServer(
    chat: Chat,
    range: MessagePaging,
    most: number,
    signal?: AbortSignal,
  ): Promise<Message[] | ApiError> {
    const messages: Message[] = [];
    for (let offset = 0; offset < most;) {
      if (signal?.aborted) return new ApiError();
      const paging = { ...range, offset, limit: SERVER_PAGE, preview: true };
      const page = await firstValueFrom(this.messages.getMessages(chat, paging));
      if (page instanceof ApiError) return page;
      messages.push(...page.items);
      if (page.received < SMALLEST_PAGE) break;
      offset += page.received;
    }
    return distinct(messages);
  }

  /** Null unless the cache holds the whole chat from the first page to the last. */
  private async readCache(chat: Chat, signal?: AbortSignal): Promise<Message[] | null> {
    const messages: Message[] = [];
    while (this.cache.isComplete(chat) && !signal?.aborted) {
      const query = { chatId: chat.id, chatType: chat.type, offset: messages.length, limit: CACHE_PAGE };
      const page = await this.cache.getAllMessages(query).catch(() => null);
      if (!page) return null;
      messages.push(...page);
      if (page.length === CACHE_PAGE) continue;
      const checked = await this.cache.checkForDeletions(distinct(messages));
      return checked instanceof ApiError || !this.cache.isComplete(chat) ? null : checked;
    }
    return null;
  }
}

/** A message that arrives between two pages moves the second one, which then repeats a message. */
const distinct = (messages: readonly Message[]): Message[] => [
  ...new Map(messages.map((message) => [message.id, message])).values(),
];

async function fetchViewer(): Promise<ReadableStream<Uint8Array<ArrayBuffer>>> {
  const response = await fetch(VIEWER);
  if (!response.ok || !response.body) throw new Error(`The viewer page answered with ${response.status}.`);
  return response.body;
}
