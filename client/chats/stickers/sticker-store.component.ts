/*
 * Shows one store as a dialog with a grid of stickers, and category tabs if there is more than one
 * category. The store input feeds the sorted categories, the active category feeds the sorted
 * stickers, and a click on a tab only replaces the active category. Picking a sticker or closing
 * the modal emits on closed, which ends the dialog with an id or null.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  output,
} from '@angular/core';
import { TolvarinService } from '@core/session/tolvarin.service';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import type { Dialog } from '@kit/modal/dialogs';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { TabsHeadComponent, TabsHeadItemComponent } from '@kit/tabs/tabs-head.component';

import { StickerComponent } from './sticker.component';
import { byPosition, type StickerCategory, type StickerStore } from './sticker.service';

/** The stickers of one store by category. It closes with the id of the one that was picked. */
@Component({
  selector: 'app-sticker-store',
  imports: [DIALOG_PARTS, RovingListDirective, StickerComponent, TabsHeadComponent, TabsHeadItemComponent],
  template: `
    <app-modal [width]="700" [minHeight]="420" (close)="closed.emit(null)">
      <app-modal-head>{{
        store().name?.[language] || ('dashboard.chats.chat.chatInput.stickerStore.title' | translate)
      }}</app-modal-head>
      <app-modal-content>
        @if (categories().length > 1) {
          <app-tabs-head>
            @for (category of categories(); track category) {
              <app-tabs-head-item [active]="category === active()" (click)="active.set(category)">{{
                category.name?.[language]
              }}</app-tabs-head-item>
            }
          </app-tabs-head>
        }
        <div class="grid" appRovingList="button">
          @for (sticker of stickers(); track sticker) {
            <button type="button" (click)="closed.emit(sticker.id)">
              <app-sticker [sticker]="sticker.id" />
            </button>
          }
        </div>
      </app-modal-content>
    </app-modal>
  `,
  styles: `
    app-tabs-head {
      margin-block-end: var(--space-3);
    }

    .grid {
      display: grid;
      grid-template-columns: repeat(auto-fill, minmax(120px, 1fr));
    }

    button {
      padding: var(--space-1);
      border-radius: var(--radius-m);
    }

    button:hover {
      background: var(--hover);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class StickerStoreComponent implements Dialog<string | null> {
  readonly store = input.required<StickerStore>();
  /**
   * Null means that the modal was closed without a choice; the sticker menu then creates no
   * message.
   */
  readonly closed = output<string | null>();

  protected readonly language = inject(TolvarinService).userLanguage;
  /**
   * byPosition copies the array but keeps the category objects. The template depends on that, as
   * it finds the active tab by comparing identities.
   */
  protected readonly categories = computed(() => byPosition(this.store().categories));
  /**
   * A tab click can overwrite it, and a new store input resets it. It is undefined for a store
   * without categories, which leaves the grid empty.
   */
  protected readonly active = linkedSignal<StickerCategory | undefined>(() => this.store().categories[0]);
  protected readonly stickers = computed(() => byPosition(this.active()?.stickers ?? []));
}
