import type { Message } from '@core/models/chats/message';
import { messageKey } from '../history/loaded-messages';
import { estimateHeight } from './message-rows';

/** How high each message is: as it was when it was drawn last, else as its content lets expect. */
export class RowHeights {
  private readonly measured = new Map<string | number, number>();
  private messages: readonly Message[] = [];
  private heights: number[] = [];

  /** In the order of the list. */
  of(messages: readonly Message[]): readonly number[] {
    if (messages !== this.messages) {
      this.messages = messages;
      this.heights = messages.map((one) => this.measured.get(messageKey(one)) ?? estimateHeight(one));
    }
    return this.heights;
  }

  measure(message: Message, at: number, height: number): void {
    this.measured.set(messageKey(message), height);
    if (this.messages[at] === message) this.heights[at] = height;
  }
}
