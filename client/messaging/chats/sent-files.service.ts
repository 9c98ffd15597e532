import { Injectable, inject } from '@angular/core';
import { CloudFileService } from '@api/files/cloud-file.service';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom, map, type Observable, of, timeout } from 'rxjs';
import { changed } from './chat-changes';

/** A question must not wait long for its list of chats. */
const LONGEST_WAIT_MS = 3000;
const MOST_NAMES_SHOWN = 5;

/** Knows the chats that files were sent to. */
@Injectable({ providedIn: 'root' })
export class SentFilesService {
  private readonly files = inject(CloudFileService);
  private readonly session = inject(TolvarinService);
  private readonly translate = inject(TranslateService);

  /** Conversations first, each called after the others in it. */
  chatsWith(fileId: number): Observable<Chat[] | ApiError> {
    return this.files.sharedIn(fileId).pipe(
      map((shares) => {
        if (shares instanceof ApiError) return shares;
        const conversations = shares.conversations.map((conversation) =>
          changed(conversation, {
            members: conversation.members.filter(({ id }) => id !== this.session.userInfo?.id),
          }).setNameFromMembers(),
        );
        return [...conversations, ...shares.channels];
      }),
    );
  }

  /** For the question whether a file should be deleted: the chats that keep it. Empty if none does, or nobody says so soon. */
  async noteOn({ id, folderType, typeId }: CloudFile): Promise<string> {
    const chats = await firstValueFrom(
      this.chatsWith(id).pipe(timeout({ first: LONGEST_WAIT_MS, with: () => of([]) })),
    );
    if (chats instanceof ApiError) return '';
    const others = chats.filter((chat) => `${chat.type}/${chat.id}` !== `${folderType}/${typeId}`);
    const names = [...new Set(others.map(({ name }) => name))];
    if (!names.length) return '';
    const more = names.length > MOST_NAMES_SHOWN ? ', …' : '';
    return this.translate.instant('dashboard.sentFiles.alsoIn', {
      chats: names.slice(0, MOST_NAMES_SHOWN).join(', ') + more,
    }) as string;
  }
}
