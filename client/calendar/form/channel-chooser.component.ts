/*
 * Lets the user put together a list of channels, with the chosen ones as chips and the others in a
 * searchable drop-down. `selectedChannels` is a two-way model, so each addition or removal hands
 * the parent a new array. What the drop-down offers is derived from the available channels, the
 * chosen ones and the search term, so a chosen channel leaves the offer at once and can return
 * when its chip is removed.
 */
import { ChangeDetectionStrategy, Component, computed, input, model, signal } from '@angular/core';
import { contains } from '@base/text/searching';
import type { Chat } from '@core/models/chats/chat';
import { ChipComponent } from '@kit/chips/chip.component';
import { SearchSelectComponent } from '@kit/controls/search-select.component';
import { IconComponent } from '@kit/icon/icon.component';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { SelectionListComponent, SelectionListItemComponent } from '@kit/lists/selection-list.component';
import { ChannelLabelComponent } from '../channel-label.component';

/** The channels of an event as chips, and a search for more. */
@Component({
  selector: 'app-channel-chooser',
  imports: [
    ChannelLabelComponent,
    ChipComponent,
    IconComponent,
    RowWindowDirective,
    SearchSelectComponent,
    SelectionListComponent,
    SelectionListItemComponent,
  ],
  template: `
    @if (selectedChannels().length) {
      <div class="chips">
        @for (channel of selectedChannels(); track $index) {
          <app-chip
            chipType="user"
            [chip]="channel"
            [tooltip]="channel.name"
            [disabled]="disabled()"
            (removeClicked)="removeChannel(channel)"
            >{{ channel.name }}</app-chip
          >
        }
      </div>
    }
    <app-search-select
      #search
      [selectionOverlay]="true"
      [disabled]="disabled()"
      [chosen]="selectedChannels()"
      [(searchInput)]="searchTerm"
    >
      <app-selection-list [searchedBy]="searchTerm() ?? ''">
        <div #near="rowWindow" role="presentation" [appRowWindow]="filteredChannels()" [rowHeight]="50">
          @for (channel of near.drawn(); track channel.id) {
            <app-selection-list-item (select)="addChannel(channel); search.close()">
              <span class="entry"
                ><app-channel-label [channel]="channel" /><app-icon icon="contact" />{{
                  channel.userCount
                }}</span
              >
            </app-selection-list-item>
          }
        </div>
      </app-selection-list>
    </app-search-select>
  `,
  styles: `
    .chips {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-1);
      margin-block-end: var(--space-2);
    }
    .entry {
      display: flex;
      align-items: center;
      gap: var(--space-1);
      width: 100%;
    }
    app-channel-label {
      flex: 1;
    }
    app-icon {
      width: 16px;
      height: 16px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChannelChooserComponent {
  readonly availableChannels = input.required<readonly Chat[]>();
  readonly selectedChannels = model.required<Chat[]>();
  readonly disabled = input(false);

  /**
   * The two-way binding may also write null or undefined here; readers take both as an empty term.
   */
  protected readonly searchTerm = signal<string | null | undefined>('');
  protected readonly filteredChannels = computed(() => {
    const term = this.searchTerm() ?? '';
    // Compares ids and not objects, so a channel that was loaded twice still counts as chosen.
    // With 1, 2 and 3 available and 2 chosen, only 1 and 3 go on to the name search.
    const chosenIds = new Set(this.selectedChannels().map(({ id }) => id));
    return this.availableChannels().filter(({ id, name }) => !chosenIds.has(id) && contains(name, term));
  });

  protected addChannel(channel: Chat): void {
    // A new array instead of a push: the signal compares by identity, so an array changed in place
    // would neither reach the parent nor refresh the offer.
    this.selectedChannels.update((channels) => [...channels, channel]);
    // Otherwise the next search would begin with the word that found this channel.
    this.searchTerm.set('');
  }

  protected removeChannel(channel: Chat): void {
    // The chip's output stays bound while the chooser is disabled, so the state is checked here as
    // well.
    if (!this.disabled())
      this.selectedChannels.update((channels) => channels.filter(({ id }) => id !== channel.id));
  }
}
