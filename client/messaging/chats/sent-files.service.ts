import { Injectable, inject } from '@angular/core';
import { CloudFileService } from '@api/files/cloud-file.service';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom, forkJoin, map, type Observable, of, timeout } from 'rxjs';
import { changed } from './chat-changes';

/** A question must not wait long for what it only adds. */
const LONGEST_WAIT_MS = 3000;
const MOST_FILES_ASKED_FOR = 10;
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

  /**
   * For the question whether files should be deleted: which other chats may lose them, since not every server keeps for
   * them what they were sent. Empty if there are none. Without the files themselves, it names no chat.
   */
  async warning(files: readonly CloudFile[], except?: Chat | null): Promise<string> {
    const unnamed = 'dashboard.sentFiles.maybeLost';
    if (!files.length || files.length > MOST_FILES_ASKED_FOR) return this.text(unnamed);
    const answers = await firstValueFrom(
      forkJoin(files.map(({ id }) => this.chatsWith(id))).pipe(
        timeout({ first: LONGEST_WAIT_MS, with: () => of([new ApiError()]) }),
      ),
    );
    const chats = answers.flatMap((answer) => (answer instanceof ApiError ? [] : answer));
    const names = [...new Set(chats.filter((chat) => !chat.is(except)).map(({ name }) => name))];
    if (!names.length) return answers.some((answer) => answer instanceof ApiError) ? this.text(unnamed) : '';
    const more = names.length > MOST_NAMES_SHOWN ? ', …' : '';
    return this.text('dashboard.sentFiles.maybeLostIn', {
      chats: names.slice(0, MOST_NAMES_SHOWN).join(', ') + more,
    });
  }

  private text(key: string, parameters?: object): string {
    return this.translate.instant(key, parameters) as string;
  }
}
