import { Injectable } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import { BehaviorSubject } from 'rxjs';

/** Asks the chats page to open or close a dialog about a chat. */
export interface ChatDialogRequest {
  visible: boolean;
  chat: Chat | null;
}

const requests = () => new BehaviorSubject<ChatDialogRequest>({ visible: false, chat: null });

/** The dialogs about a chat: any screen may ask for one, and the chats page shows it. */
@Injectable({ providedIn: 'root' })
export class ChatDialogsService {
  readonly showExportMessages$ = requests();
  readonly showDeleteChannel$ = requests();
  readonly showEditChannel$ = requests();
  readonly showLeaveChannel$ = requests();
  readonly showNotificationSettings$ = requests();
  readonly showMemberInvite$ = requests();
}
