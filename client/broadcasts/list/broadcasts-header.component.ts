/*
 * Puts a heading and a search box above the broadcast lists. Input goes straight to
 * BroadcastService as the search term, with an empty string for a missing value; the filtering
 * happens elsewhere.
 */
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { TranslatePipe } from '@ngx-translate/core';
import { BroadcastService } from '../broadcast.service';

@Component({
  selector: 'app-broadcasts-header',
  imports: [SearchInputComponent, TranslatePipe],
  template: `
    <h1>{{ 'dashboard.chats.chatList.broadcasts' | translate }}</h1>
    <app-search-input
      [placeholder]="'dashboard.chats.chatList.broadcasts-header-search-placeholder' | translate"
      [_searchTerm]="keptTerm"
      (_searchTermChange)="service.setSearchTerm($event ?? '')"
    />
  `,
  styles: `
    h1 {
      padding: 18px var(--space-2);
      font: var(--type-heading);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BroadcastsHeaderComponent {
  /**
   * Must stay above keptTerm, whose initializer reads from it as the fields are set in order.
   */
  protected readonly service = inject(BroadcastService);

  /** The term of the last visit still filters the lists. */
  protected readonly keptTerm = this.service.searchTerm$.value;
}
