import { ChangeDetectionStrategy, Component } from '@angular/core';

/** Holds the place of an overview of threads. No control leads here. */
@Component({
  selector: 'app-chat-threads',
  template: '<p>chat-threads works!</p>',
  styles: 'p { padding: var(--space-4); }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatThreadsComponent {}
