import { linkedSignal, type Signal, type WritableSignal } from '@angular/core';

/** A text that the user edits. Another stored text replaces it only while they have typed nothing of their own. */
export function draftOf(stored: Signal<string>): WritableSignal<string> {
  return linkedSignal<string, string>({
    source: stored,
    computation: (text, former) => (former && former.value !== former.source ? former.value : text),
  });
}
