import { inject, Injectable } from '@angular/core';
import type { BroadcastList } from '@api/broadcasts/broadcast-list';
import { BroadcastsService } from '@api/broadcasts/broadcasts.service';
import { CloudFolderService, type FolderContent } from '@api/files/cloud-folder.service';
import { MessageService } from '@api/messages/message.service';
import { ENDLESS, type Page, SMALLEST_PAGE } from '@api/page';
import { whenOk } from '@api/steps';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { CloudFile } from '@core/models/files/cloud-file';
import { FolderSorting, UploadedFilesScope } from '@core/models/files/cloud-folder';
import { FolderType } from '@core/models/files/cloud-item';
import { FileFactoryService } from '@core/models/files/file-factory.service';
import { ApiError } from '@core/request/api-error';
import { firstValueFrom, type Observable, of } from 'rxjs';
import { FileViewDirection, type FileViewEntry } from './file-view-entries';

export enum ComponentSourceEnum {
  Chat = 'Chat',
  Broadcast = 'Broadcast',
  FileStorage = 'FileStorage',
}

/** Where the viewer was opened, which decides what the neighbours of a file are. */
export type FileViewSource =
  | { kind: ComponentSourceEnum.Chat; chat: Chat }
  | { kind: ComponentSourceEnum.Broadcast; chat: null; broadcast: BroadcastList }
  | { kind: ComponentSourceEnum.FileStorage; chat: Chat | null; file: CloudFile };

interface Window {
  offset: number;
  limit: number;
  since?: number;
  before?: number;
}

const FILE_LIMIT = 15;
const HISTORY_PAGE = 100;

/** The server of a channel with device keys does not know which messages have files. */
const hidesFiles = (source: FileViewSource): boolean =>
  source.kind === ComponentSourceEnum.Chat && source.chat.isDeviceEncrypted;

const secondOf = (date: Date): number => Math.floor(date.getTime() / 1000);

export const storageEntry = (file: CloudFile): FileViewEntry => ({
  file,
  date: new Date((file.uploaded ?? 0) * 1000),
});

/** Fetches the files on either side of a point in time. */
@Injectable({ providedIn: 'root' })
export class FileNeighboursService {
  private readonly messages = inject(MessageService);
  private readonly broadcasts = inject(BroadcastsService);
  private readonly folders = inject(CloudFolderService);
  private readonly fileFactory = inject(FileFactoryService);

  /**
   * Both directions include the second of `date`. As a batch of uploads can fill pages with one second, it goes on
   * until there is a file of another one, the list ends or `isWanted` says no.
   */
  async load(
    source: FileViewSource,
    date: Date,
    direction: FileViewDirection,
    isWanted = () => true,
  ): Promise<FileViewEntry[] | ApiError> {
    const second = secondOf(date);
    const limit = hidesFiles(source) ? HISTORY_PAGE : FILE_LIMIT + 1;
    const bound = direction === FileViewDirection.Before ? { before: second + 1 } : { since: second };
    const entries: FileViewEntry[] = [];
    let offset = 0;
    while (offset < ENDLESS && isWanted()) {
      const page = await firstValueFrom(this.loadPage(source, { ...bound, limit, offset }));
      if (page instanceof ApiError) return page;
      entries.push(...page.items);
      offset += page.received;
      const isLast = page.received < Math.min(limit, SMALLEST_PAGE);
      if (isLast || entries.some((entry) => secondOf(entry.date) !== second)) return entries;
    }
    return new ApiError();
  }

  private loadPage(source: FileViewSource, window: Window): Observable<Page<FileViewEntry> | ApiError> {
    const toEntries = (messages: Message[]) => messages.flatMap((message) => this.entriesOf(message));
    if (source.kind === ComponentSourceEnum.FileStorage)
      return this.listStorage(source.file, source.chat, window).pipe(
        whenOk(({ files, received }) => of({ items: files.map(storageEntry), received })),
      );
    if (source.kind === ComponentSourceEnum.Broadcast)
      return this.broadcasts
        .content(source.broadcast.id!, { ...window, onlyWithFiles: true })
        .pipe(whenOk((messages) => of({ items: toEntries(messages), received: messages.length })));
    const order = window.before ? 'desc' : 'asc';
    return this.messages
      .getMessages(source.chat, { ...window, order, preview: true, onlyWithFiles: !hidesFiles(source) })
      .pipe(whenOk(({ items, received }) => of({ items: toEntries(items), received })));
  }

  private listStorage(
    file: CloudFile,
    chat: Chat | null,
    { since, ...window }: Window,
  ): Observable<FolderContent | ApiError> {
    const { CreatedAsc, CreatedDesc, IdAsc, IdDesc } = FolderSorting;
    const listing = {
      ...window,
      after: since,
      sorting: window.before ? [CreatedDesc, IdDesc] : [CreatedAsc, IdAsc],
    };
    return chat || file.folderType === FolderType.Personal
      ? this.folders.get(file.virtualFolder, { ...listing, type: file.folderType, typeId: file.typeId })
      : this.folders.listUploadedFiles(UploadedFilesScope.Chats, listing);
  }

  /** The message's first file, if it has one. A broadcast's files are still the server's records. */
  entriesOf(message: Message): FileViewEntry[] {
    return message.files.slice(0, 1).map((file) => ({
      file: file instanceof CloudFile ? file : this.fileFactory.create(file),
      date: message.time ?? new Date(),
      message,
    }));
  }
}
