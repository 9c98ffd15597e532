import { inject, Injectable } from '@angular/core';
import { NavigationStart, Router } from '@angular/router';
import type { BroadcastList } from '@api/broadcasts/broadcast-list';
import { MessageService } from '@api/messages/message.service';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { CloudFile } from '@core/models/files/cloud-file';
import { FileChangeAction } from '@core/models/files/storage-quota';
import { ApiError } from '@core/request/api-error';
import { injectDialogs } from '@kit/modal/dialogs';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { BehaviorSubject } from 'rxjs';
import {
  ComponentSourceEnum,
  FileNeighboursService,
  type FileViewSource,
  storageEntry,
} from './file-neighbours.service';
import { FileViewDirection, type FileViewEntry, identityOf, mergeEntries } from './file-view-entries';

export interface FileViewState {
  source: FileViewSource;
  /** Oldest first, and never empty. */
  entries: FileViewEntry[];
  index: number;
}

/** Opens the file viewer, and keeps the list of files that it steps through. */
@Injectable({ providedIn: 'root' })
export class FileViewService {
  private readonly neighbours = inject(FileNeighboursService);
  private readonly messages = inject(MessageService);
  private readonly dialogs = injectDialogs();

  /** Null while the viewer is closed. */
  readonly state$ = new BehaviorSubject<FileViewState | null>(null);
  /** For each direction, the file from which neighbours were last asked for. */
  private readonly lastReload = new Map<FileViewDirection, unknown>();

  constructor() {
    inject(ObjectChangeSocketService).fileChanged$.subscribe(({ file, action }) => {
      if (action === FileChangeAction.Deleted) this.remove(file);
    });
    inject(Router).events.subscribe((event) => {
      if (event instanceof NavigationStart) this.closeViewer();
    });
  }

  openViewerForChat(message: Message, chat: Chat | null | undefined): void {
    if (chat) void this.open({ kind: ComponentSourceEnum.Chat, chat }, this.neighbours.entriesOf(message));
  }

  openViewerForBroadcast(message: Message, broadcast: BroadcastList | null | undefined): void {
    if (broadcast)
      void this.open(
        { kind: ComponentSourceEnum.Broadcast, chat: null, broadcast },
        this.neighbours.entriesOf(message),
      );
  }

  openViewerForFileStorage(file: CloudFile, chat: Chat | null = null): void {
    void this.open({ kind: ComponentSourceEnum.FileStorage, chat, file }, [storageEntry(file)]);
  }

  /** At either end of the list, more files are fetched. */
  select(index: number): void {
    const state = this.state$.value;
    if (!state?.entries[index]) return;
    this.state$.next({ ...state, index });
    if (index === 0) void this.reloadFiles(state.source, state.entries[index], FileViewDirection.Before);
    if (index === state.entries.length - 1)
      void this.reloadFiles(state.source, state.entries[index], FileViewDirection.After);
  }

  closeViewer(): void {
    this.dialogs.closeAll();
    this.state$.next(null);
    this.lastReload.clear();
  }

  jumpToMessageInChat(message: Message | undefined): void {
    if (!message || this.state$.value?.source.kind === ComponentSourceEnum.Broadcast) return;
    this.closeViewer();
    this.messages.showMessageInChat(message);
  }

  /** The file shows at once; its neighbours follow. */
  private async open(source: FileViewSource, entries: FileViewEntry[]): Promise<void> {
    if (!entries.length) return;
    this.closeViewer();
    this.state$.next({ source, entries, index: 0 });
    this.select(0);
    await this.dialogs.open(() => import('./file-view.component').then((m) => m.FileViewComponent));
    if (this.state$.value?.source === source) this.closeViewer();
  }

  private async reloadFiles(
    source: FileViewSource,
    { file, date }: FileViewEntry,
    direction: FileViewDirection,
  ): Promise<void> {
    if (this.lastReload.get(direction) === identityOf(file)) return;
    this.lastReload.set(direction, identityOf(file));
    const isWanted = () => this.state$.value?.source === source;
    const loaded = await this.neighbours.load(source, date, direction, isWanted);
    const state = this.state$.value;
    if (state?.source !== source) return;
    if (!(loaded instanceof ApiError)) return this.displayFiles(state, mergeEntries(state.entries, loaded));
    this.lastReload.delete(direction);
    console.error('Error while loading or display files', loaded);
  }

  private remove({ id, mxcUri }: CloudFile): void {
    const state = this.state$.value;
    if (!state) return;
    const entries = state.entries.filter(({ file }) =>
      file.mxcUri ? file.mxcUri !== mxcUri : file.id !== id,
    );
    if (entries.length) this.displayFiles(state, entries);
    else this.closeViewer();
  }

  /** The shown file stays shown. If it is gone, its neighbour takes its place. */
  private displayFiles(state: FileViewState, entries: FileViewEntry[]): void {
    const shown = identityOf(state.entries[state.index].file);
    const found = entries.findIndex(({ file }) => identityOf(file) === shown);
    this.state$.next({
      ...state,
      entries,
      index: found < 0 ? Math.min(state.index, entries.length - 1) : found,
    });
  }
}
