/*
 * Fetches the emoji picker's code as soon as the panel is created, puts the picker at a marked
 * place in the template and passes its picks and its wish to close on as outputs of its own. It
 * neither writes into a text nor removes itself: its parent has to act on these outputs. If the
 * code does not arrive, a notice appears instead, and its retry runs the same `load` again.
 */
import {
  ApplicationRef,
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  inject,
  input,
  inputBinding,
  output,
  outputBinding,
  signal,
  viewChild,
  ViewContainerRef,
} from '@angular/core';
import { tellMissingCode } from '@core/dialogs/missing-code';
import type { CloudFile } from '@core/models/files/cloud-file';
import { isNarrow } from '@core/services/current-window-width';
import { awaitCode } from '@kit/overlay/await-code';
import { injectBackLayer } from '@kit/overlay/back-layers';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { EmojiSearchService } from '@widgets/emoji/emoji-search.service';

/** The emoji picker's place below the composer. It fetches the picker's code; `@defer` could not retry a failure. */
@Component({
  selector: 'app-composer-emoji-panel',
  imports: [LoadFailedComponent],
  template: `
    <ng-container #place />
    @if (hasFailed()) {
      <app-load-failed (retry)="load()" />
    }
  `,
  styles: `
    :host {
      display: block;
      min-height: calc(var(--picker-height) + 1px);
      margin: var(--space-3) calc(-1 * var(--space-4)) calc(-1 * var(--space-3));
      padding-inline: var(--space-16);
      border-block-start: 1px solid var(--line);
      background: var(--sunken);
      --picker-height: 300px;
    }

    @media (max-height: 950px) {
      :host {
        --picker-height: 200px;
      }
    }

    :host-context(.narrow) {
      margin: var(--space-2) calc(-1 * var(--space-2)) calc(-1 * var(--space-2));
      padding-inline: var(--space-2);
    }

    :host(.in-dialog) {
      margin: var(--space-2) 0 0;
      padding-inline: var(--space-3);
      border: 0;
      border-radius: var(--radius-l);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class.in-dialog]': 'isInChatUpload()' },
})
export class ComposerEmojiPanelComponent {
  readonly isInChatUpload = input(false);
  /** An emoji or an emoticon. */
  readonly textPicked = output<string>();
  readonly gifPicked = output<CloudFile>();
  readonly closed = output<void>();
  private readonly lifetime = inject(DestroyRef);
  private readonly application = inject(ApplicationRef);

  protected readonly hasFailed = signal(false);
  private readonly place = viewChild.required('place', { read: ViewContainerRef });

  constructor() {
    injectBackLayer(isNarrow, () => this.closed.emit());
    // The names travel side by side with the code.
    inject(EmojiSearchService).load();
    // The part of `load` before its first await runs inside this constructor, when the view does
    // not exist yet. Reading the required `place` query there would throw.
    void this.load();
  }

  protected async load(): Promise<void> {
    // Takes the notice away while a new attempt runs, so its retry cannot be pressed twice for one
    // failure.
    this.hasFailed.set(false);
    const module = await awaitCode(import('@widgets/emoji/emoji-picker.component')).catch(tellMissingCode);
    // The panel may have been closed during the wait; a picker must not be created in a destroyed
    // view.
    if (this.lifetime.destroyed) return;
    if (!module) return this.hasFailed.set(true);
    // The input is bound to the signal itself, not to its present value, so later changes reach
    // the picker too.
    this.place().createComponent(module.EmojiPickerComponent, {
      bindings: [
        inputBinding('isInChatUpload', this.isInChatUpload),
        outputBinding<string>('onInsertEmoji', (text) => this.textPicked.emit(text)),
        outputBinding<string>('onInsertEmoticon', (text) => this.textPicked.emit(text)),
        outputBinding<CloudFile>('onInsertGif', (file) => this.gifPicked.emit(file)),
        outputBinding('onClose', () => this.closed.emit()),
      ],
    });
    // At once, as the next key is meant for it.
    this.application.tick();
  }
}
