import { type Signal, computed, inject, resource, untracked } from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import { selectVerifiedUsers } from '@core/store/verified-users';
import type { ChatKeySignatureResult } from '@crypto/encryption-records';
import { EncryptionService } from '@crypto/encryption.service';
import { Store } from '@ngrx/store';

/**
 * The check of a chat key's signature: undefined while it runs, null for a chat that is not encrypted. It runs again
 * when the chat gets another key and when the user verifies somebody.
 */
export function injectKeySignature(chat: Signal<Chat>): Signal<ChatKeySignatureResult | null | undefined> {
  const encryption = inject(EncryptionService);
  const verifiedUsers = inject(Store).selectSignal(selectVerifiedUsers);
  const signedKey = computed(() => {
    const { type, id, encrypted, key, keySignature } = chat();
    return [type, id, encrypted, key, keySignature].join();
  });
  return resource({
    params: () => [signedKey(), verifiedUsers()],
    loader: async () => {
      const current = untracked(chat);
      return current.encrypted ? encryption.checkAccessKeySignatureForChat(current) : null;
    },
  }).value;
}
