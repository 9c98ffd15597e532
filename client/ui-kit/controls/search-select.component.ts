import { NgTemplateOutlet } from '@angular/common';
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  contentChild,
  effect,
  ElementRef,
  inject,
  input,
  model,
  signal,
  type TemplateRef,
  viewChild,
} from '@angular/core';
import { isNamedAmong } from '@base/text/searching';

import { SelectionListComponent } from '../lists/selection-list.component';
import { FieldPanel } from '../overlay/field-panel';
import { SearchInputComponent } from './search-input.component';

/** A search field with the host's list of matches: below it, or in a panel that is open while the field is in use. */
@Component({
  selector: 'app-search-select',
  imports: [NgTemplateOutlet, SearchInputComponent],
  template: `
    <div [class.search-input-fix-top]="fixSearchToTop()">
      <app-search-input
        [isForChoice]="hasToChoose()"
        [class.hasFocus]="hasFocus()"
        [disabled]="disabled()"
        [searchAutomatically]="false"
        [focus]="hasFocus()"
        [(_searchTerm)]="searchInput"
        (focusChange)="onFocus(!!$event)"
        (click)="openPanel()"
        (input)="openPanel()"
      />
    </div>
    @if (!selectionOverlay()) {
      <div [class.below-fixed]="fixSearchToTop()"><ng-container [ngTemplateOutlet]="list" /></div>
    }
    <ng-template #list><ng-content select="app-selection-list" /></ng-template>
  `,
  styles: `
    :host {
      display: block;
    }

    .search-input-fix-top {
      position: absolute;
      inset-block-start: 0;
      z-index: 1;
      width: 90%;
      padding-block-start: 10px;
      background: var(--sheet);
    }

    .below-fixed {
      margin-block-start: 50px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [FieldPanel],
})
export class SearchSelectComponent {
  /** Shows the list in a panel, and only while the field is in use. */
  readonly selectionOverlay = input(false);
  readonly disabled = input(false);
  readonly fixSearchToTop = input(false);
  /** Height of the host's surrounding area: what changes it moves the open panel. */
  readonly wrapperHeight = input(0);
  readonly searchInput = model<string | null | undefined>('');
  /** What the list leaves out because it is chosen. */
  readonly chosen = input<readonly { name: string }[]>([]);
  private readonly panel = inject(FieldPanel);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected readonly hasFocus = signal(false);
  private readonly givenList = contentChild(SelectionListComponent);
  private readonly list = viewChild.required<TemplateRef<unknown>>('list');
  protected readonly hasToChoose = computed(
    () => !!this.givenList()?.items().length || !isNamedAmong(this.searchInput() ?? '', this.chosen()),
  );

  constructor() {
    effect(() => {
      this.wrapperHeight();
      this.panel.updatePosition();
    });
    effect(() => this.givenList()?.asOverlay.set(this.selectionOverlay()));
  }

  /** Call it after a choice: the panel would only cover what stands below the field. */
  close(): void {
    this.panel.close();
  }

  protected onFocus(hasFocus: boolean): void {
    this.hasFocus.set(hasFocus);
    if (hasFocus) this.openPanel();
    else this.close();
  }

  /** Typing opens it again after Escape has closed it. */
  protected openPanel(): void {
    if (this.selectionOverlay() && this.givenList())
      this.panel.open(this.list(), this.element, ['event-form-search-overlay-pane']);
  }
}
