import {
  afterRenderEffect,
  ApplicationRef,
  ChangeDetectionStrategy,
  Component,
  ElementRef,
  inject,
  input,
  model,
  type OnDestroy,
  type OnInit,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { outputFromObservable } from '@angular/core/rxjs-interop';
import { TranslatePipe } from '@ngx-translate/core';
import { Subject } from 'rxjs';

import type { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { FormCare } from '../modal/form-care';
import { FormControlBase, provideFormControl } from './form-control';

/** A search field. It reports its text at once, and again when the typing pauses. */
@Component({
  selector: 'app-search-input',
  imports: [IconComponent, TranslatePipe],
  template: `
    <app-icon
      [icon]="icon() || 'search'"
      [hasButtonBehaviour]="collapsible() && collapsed()"
      [ariaLable]="placeholder()"
      (click)="unfold()"
    />
    <input
      #field
      type="text"
      role="searchbox"
      autocomplete="off"
      [placeholder]="placeholder()"
      [attr.aria-label]="placeholder() || ('dashboard.navigation.titles.search' | translate)"
      [disabled]="disabled() || isFormDisabled()"
      [value]="_searchTerm() ?? ''"
      (input)="onInput(field.value)"
      (focus)="onFocus()"
      (blur)="onBlur()"
      (keydown)="keepForLater($event)"
      (keydown.enter)="searchFirst($event)"
      (keyup.enter)="onSearch.emit(_searchTerm() ?? '')"
      (keydown.tab)="onTab($event, changeTab$)"
      (keydown.shift.tab)="onTab($event, backTab$)"
    />
    @if (_searchTerm()) {
      <button
        type="button"
        tabindex="-1"
        [attr.aria-label]="'label.clear' | translate"
        (mousedown)="$event.preventDefault()"
        (click)="clear()"
      >
        <app-icon icon="exitCircle" />
      </button>
    }
  `,
  styleUrl: './search-input.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [provideFormControl(() => SearchInputComponent)],
  host: { '[class.focused]': 'focused()', '[class.collapsed]': 'collapsed()' },
})
export class SearchInputComponent extends FormControlBase<string> implements OnInit, OnDestroy {
  readonly _searchTerm = model<string | null>();
  /** Already translated. */
  readonly placeholder = input('');
  readonly focus = model<boolean | null>();
  /** How long the typing must pause, in milliseconds. Read once. */
  readonly delay = input(50);
  readonly icon = input<`${IconBaseEnum}` | null>();
  /** Emits `onSearch` whenever the typing pauses, not only on Enter. */
  readonly searchAutomatically = input(true);
  readonly disabled = input(false);
  /** The list below is still being fetched for the text. */
  readonly isListLoading = input(false);
  /** The list below is for choosing. While text stands here that was not chosen, the form cannot be saved. */
  readonly isForChoice = input(false);
  /** Folds down to its icon while it is empty and not in use. */
  readonly collapsible = input(false);
  readonly searchTermChange = output<string>();
  readonly onSearch = output<string>();
  readonly onCancelSearch = output<void>();
  readonly isCollapsed = output<boolean>();
  protected readonly changeTab$ = new Subject<Event>();
  protected readonly backTab$ = new Subject<Event>();
  readonly changeTab = outputFromObservable(this.changeTab$);
  readonly backTab = outputFromObservable(this.backTab$);

  protected readonly focused = signal(false);
  protected readonly collapsed = signal(false);
  protected readonly isFormDisabled = signal(false);
  private readonly field = viewChild.required<ElementRef<HTMLInputElement>>('field');
  private readonly app = inject(ApplicationRef);
  private pause = 0;
  private timer?: ReturnType<typeof setTimeout>;
  private readonly isPausing = signal(false);
  /** The list below still shows the results for an earlier text. */
  private isListBehind = false;
  /** The text for which Enter was pressed before its results were shown. */
  private earlyEnter = '';
  private laterKeys: string[] = [];

  constructor() {
    super();
    inject(FormCare).refuseWhile(() => {
      const field = this.field().nativeElement;
      const name = field.value.trim();
      if (!name || !this.isForChoice()) return null;
      return { field, text: 'shared.components.choiceCheck', parameters: { name } };
    });
    afterRenderEffect(() => {
      if (this.focus()) this.field().nativeElement.focus();
    });
    afterRenderEffect(() => {
      this.isListBehind = this.isPausing() || (this.isListLoading() && !!this._searchTerm());
      if (!this.isListBehind) untracked(() => this.chooseFirst());
    });
  }

  ngOnInit(): void {
    this.pause = this.delay();
    if (this.collapsible()) this.fold();
  }

  ngOnDestroy(): void {
    clearTimeout(this.timer);
  }

  override writeValue(value: string | null): void {
    this.edit(value ?? '');
  }

  override setDisabledState(isDisabled: boolean): void {
    this.isFormDisabled.set(isDisabled);
  }

  /** Redraws at once: the host can clear the text after a choice only if its view has already got it. */
  protected onInput(text: string): void {
    this.edit(text);
    queueMicrotask(() => this.app.tick());
  }

  /** Holds Enter back from an outdated list. */
  protected searchFirst(event: Event): void {
    if (!this.isListBehind || event.defaultPrevented) return;
    event.preventDefault();
    this.awaitList();
  }

  /** Keeps what is typed while an Enter waits for the list, and types it once the entry is chosen. */
  protected keepForLater(event: KeyboardEvent): void {
    const { key, ctrlKey, altKey, metaKey } = event;
    if (!(this.earlyEnter || this.laterKeys.length) || ['Shift', 'CapsLock'].includes(key)) return;
    const isTyped = (key === 'Enter' || [...key].length === 1) && !ctrlKey && !altKey && !metaKey;
    if (isTyped) {
      event.preventDefault();
      if (!event.repeat) this.laterKeys.push(key);
    } else {
      this.earlyEnter = '';
      this.write(this.laterKeys.splice(0).filter((later) => later !== 'Enter'));
    }
  }

  protected clear(): void {
    this.endPause();
    this._searchTerm.set('');
    this.searchTermChange.emit('');
    this.onCancelSearch.emit();
    if (this.collapsible()) this.fold();
  }

  /** Tab works as usual unless the host listens and moves the focus. */
  protected onTab(event: Event, tab$: Subject<Event>): void {
    if (!tab$.observed) return;
    event.preventDefault();
    tab$.next(event);
  }

  protected onFocus(): void {
    this.focused.set(true);
    this.focus.set(true);
  }

  protected onBlur(): void {
    this.focused.set(false);
    this.focus.set(false);
    this.earlyEnter = '';
    this.laterKeys = [];
    if (this.collapsible() && !this._searchTerm()) this.fold();
  }

  protected unfold(): void {
    if (!this.collapsible()) return;
    this.collapsed.set(false);
    this.isCollapsed.emit(false);
    // The field can take the focus once it is no longer hidden.
    setTimeout(() => this.field().nativeElement.focus());
  }

  private edit(text: string): void {
    clearTimeout(this.timer);
    this._searchTerm.set(text);
    this.reportChange(text);
    this.isPausing.set(true);
    this.isListBehind = true;
    this.timer = setTimeout(() => this.report(), this.pause);
  }

  private endPause(): void {
    clearTimeout(this.timer);
    this.isPausing.set(false);
  }

  private awaitList(): void {
    this.earlyEnter = this._searchTerm() ?? '';
    if (this.isPausing()) this.report();
  }

  private chooseFirst(): void {
    const text = this.earlyEnter;
    if (!text) return;
    this.earlyEnter = '';
    // An event of its own: others have heard the key already.
    if (text.trim() && text === this._searchTerm())
      this.field().nativeElement.dispatchEvent(new Event('choosefirst', { bubbles: true, cancelable: true }));
    if (this.laterKeys.length) setTimeout(() => this.typeLaterKeys());
  }

  private typeLaterKeys(): void {
    while (this.laterKeys.length && !this.earlyEnter) {
      const end = this.laterKeys.indexOf('Enter');
      // The choice has emptied the field, and a list is only behind once the new text is drawn.
      this.app.tick();
      this.write(this.laterKeys.splice(0, end < 0 ? this.laterKeys.length : end));
      this.app.tick();
      if (this.laterKeys.shift()) this.awaitList();
    }
  }

  private write(letters: readonly string[]): void {
    if (letters.length) document.execCommand('insertText', false, letters.join(''));
  }

  private report(): void {
    this.endPause();
    const text = this._searchTerm() ?? '';
    this.searchTermChange.emit(text);
    if (this.searchAutomatically()) this.onSearch.emit(text);
  }

  private fold(): void {
    this.collapsed.set(true);
    this.isCollapsed.emit(true);
  }
}
