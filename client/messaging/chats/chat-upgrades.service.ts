import { Injectable } from '@angular/core';
import { type ChatReference, chatKey } from '@core/models/chats/chat';

/** Chats that may be getting their key just now. What is written to them waits, as it would go out readable. */
@Injectable({ providedIn: 'root' })
export class ChatUpgradesService {
  private readonly running = new Map<string, Promise<unknown>>();

  run<T>(chat: ChatReference, upgrade: Promise<T>): Promise<T> {
    const key = chatKey(chat);
    const run = upgrade.finally(() => this.running.delete(key));
    this.running.set(key, run);
    return run;
  }

  async isOver(chat: ChatReference): Promise<void> {
    await this.running.get(chatKey(chat))?.catch(() => undefined);
  }
}
