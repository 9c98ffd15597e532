/*
 * Shows the chosen texts in a field and opens a panel with the list, worked by pointer or
 * keyboard. The value lives in `current`, which the `value` input and the form can both set; the
 * chosen text, the matches and the ticked entries are derived from it and from the translated
 * options. Opening highlights the chosen entry, keys move the highlight, and `choose` passes the
 * result to `change`, which informs the form and the host. Search text and highlight belong to the
 * open list, so they are set after opening.
 */
import { NgTemplateOutlet } from '@angular/common';
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  contentChild,
  effect,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  TemplateRef,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { contains } from '@base/text/searching';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';

import { FormControlBase, provideFormControl } from '../controls/form-control';
import { IconComponent } from '../icon/icon.component';
import { reveal } from '../lists/reveal';
import { RowWindowDirective } from '../lists/row-window.directive';
import { FieldPanel } from '../overlay/field-panel';

/**
 * Values are compared by identity, so an object as a value must be the same object in the option
 * and in the form.
 */
export interface Option<Value = any> {
  value: Value;
  /** A translation key or a finished text. */
  text: string;
  disabled?: boolean;
}

/**
 * Scrolling works out a row's place as its position times this height, so entry 10 begins at 360.
 * The rows that are drawn have to be exactly this high.
 */
const rowHeight = 36;
/** After this many milliseconds, a letter begins another word. */
const TYPING_PAUSE = 1000;
/**
 * Counted up for each box, so that two boxes on one page do not share a list id.
 */
let lastId = 0;

/**
 * A select box for one option or several, with or without search. It takes its value from a form or from `value`.
 * An `<ng-template let-option>` inside draws the entries of the list.
 */
@Component({
  selector: 'app-select-box',
  imports: [IconComponent, NgTemplateOutlet, RowWindowDirective, TranslatePipe],
  templateUrl: './select-box.component.html',
  styleUrls: ['../controls/framed-field.css', './select-box.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [FieldPanel, provideFormControl(() => SelectBoxComponent)],
  host: { '[class.disabled]': 'isDisabled()', '[class.labelled]': 'showLabel()' },
})
export class SelectBoxComponent extends FormControlBase<any> {
  readonly options = input<readonly Option[]>([]);
  /** The value of the chosen option, or a list of values with `multiple`. */
  readonly value = input<any>();
  /** Already translated. */
  readonly label = input('');
  /** Shows the label inside the box; otherwise it is for screen readers only. */
  readonly showLabel = input(false);
  /** Translation key. */
  readonly placeholder = input('');
  /** Translation key. */
  readonly notFoundText = input('shared.components.selectBox.notFound');
  readonly multiple = input(false);
  readonly searchable = input(false);
  readonly clearable = input(false);
  readonly disabled = input(false);
  /** Replaces the search in the options' texts. */
  readonly searchFn = input<(term: string, option: Option) => boolean>();
  readonly valueChange = output<any>();
  readonly clear = output<void>();
  protected readonly panel = inject(FieldPanel);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly translations = inject(TranslateService);

  protected readonly rowHeight = rowHeight;
  protected readonly listId = `select-box-${++lastId}`;
  protected readonly entryTemplate = contentChild(TemplateRef);
  private readonly list = viewChild.required<TemplateRef<void>>('list');
  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly language = toSignal(this.translations.onLangChange);
  /**
   * Can be overwritten by a choice or by the form, and starts over when the `value` input changes.
   */
  private readonly current = linkedSignal(() => this.value());
  private readonly isFormDisabled = signal(false);

  protected readonly isDisabled = computed(() => this.disabled() || this.isFormDisabled());
  /**
   * Goes back to an empty text whenever the panel opens or closes, so an old search does not
   * narrow the next list.
   */
  protected readonly term = linkedSignal({ source: this.panel.isOpen, computation: () => '' });
  private readonly entries = computed(() => {
    // `instant` does not tell signals about a new language. This read does, and has the texts
    // translated again.
    this.language();
    return this.options().map((option) => ({
      option,
      text: option.text && String(this.translations.instant(option.text)),
    }));
  });
  /**
   * A list in both modes. Without `multiple` it holds exactly one element, which is undefined or
   * null while nothing is chosen.
   */
  protected readonly values = computed<unknown[]>(() =>
    this.multiple() ? (this.current() ?? []) : [this.current()],
  );
  /**
   * The texts come in the order of the options, not in the order of choosing.
   */
  protected readonly chosenText = computed(() =>
    this.entries()
      .filter(({ option }) => this.values().includes(option.value))
      .map(({ text }) => text)
      .join(', '),
  );
  /**
   * A blank term lets everything through. `searchFn` gets the trimmed term and the raw option,
   * while the built-in search looks at the translated text.
   */
  protected readonly matches = computed(() => {
    const [term, matches] = [this.term().trim(), this.searchFn()];
    if (!term) return this.entries();
    return this.entries().filter(({ option, text }) =>
      matches ? matches(term, option) : contains(text, term),
    );
  });
  /** Position of the highlighted entry among the matches. */
  protected readonly active = signal(0);
  /**
   * What `jumpTo` has gathered so far, and when the last letter came.
   */
  private typed = { word: '', time: 0 };

  constructor() {
    super();
    // A box can become disabled while its list is open.
    effect(() => {
      if (this.isDisabled()) this.panel.close();
    });
    // Runs after rendering, when the new rows have their size. The bare read of the matches makes
    // it run again when a search changes the list's length, even if the highlight stays where it
    // is.
    afterRenderEffect(() => {
      this.matches();
      this.panel.updatePosition();
      const scroller = this.scroller()?.nativeElement;
      if (scroller) reveal(scroller, this.active() * rowHeight, rowHeight);
    });
  }

  override writeValue(value: unknown): void {
    this.current.set(value);
  }

  override setDisabledState(isDisabled: boolean): void {
    this.isFormDisabled.set(isDisabled);
  }

  protected open(): void {
    if (this.panel.isOpen()) return;
    // With a backdrop, so that a second click on the box closes its list.
    this.panel.open(this.list(), this.element, [], 'modal-transparent-backdrop');
    // With several chosen, this finds the first one in the list. Without a choice, -1 becomes 0,
    // the first entry.
    const chosen = this.matches().findIndex(({ option }) => this.values().includes(option.value));
    this.active.set(Math.max(chosen, 0));
  }

  /**
   * Opening sets the highlight and resets the term, so both are set after it.
   */
  protected search(text: string): void {
    this.open();
    this.term.set(text);
    this.active.set(0);
  }

  protected choose(option: Option | undefined): void {
    // There is no option when Enter is pressed on a list without matches.
    if (!option || option.disabled) return;
    const isChosen = this.values().includes(option.value);
    // Several: the list stays open, and a chosen option is taken out again. [0] and option 2 give
    // [0, 2], and 2 once more gives [0].
    if (this.multiple()) {
      const others = this.values().filter((value) => value !== option.value);
      return this.change(isChosen ? others : [...others, option.value]);
    }
    this.panel.close();
    // Choosing the same option again closes the list but reports no change.
    if (!isChosen) this.change(option.value);
  }

  protected empty(field: HTMLInputElement): void {
    this.change(this.multiple() ? [] : null);
    this.clear.emit();
    field.focus();
  }

  protected leave(): void {
    this.panel.close();
    this.reportTouched();
  }

  /**
   * Keys that are handled here reach the last line and lose their default action. An early return
   * leaves the key to the browser and the field.
   */
  protected onKey(event: KeyboardEvent): void {
    const { key } = event;
    if (event.ctrlKey || event.metaKey) return;
    const isOpen = this.panel.isOpen();
    // In an open list with search, a space is part of the search text and does not choose.
    const confirms = key === 'Enter' || (key === ' ' && !(isOpen && this.searchable()));
    const step = key === 'ArrowDown' ? 1 : key === 'ArrowUp' ? -1 : 0;
    const last = this.matches().length - 1;
    if (confirms || step) {
      // On a closed box these keys just open the list; an arrow moves the highlight from the
      // second press on. Without matches `last` is -1, and the outer `Math.max` keeps the
      // highlight at 0.
      if (!isOpen) this.open();
      else if (confirms) this.choose(this.matches()[this.active()]?.option);
      else this.active.update((at) => Math.max(0, Math.min(at + step, last)));
    } else if (this.clearable() && !isOpen && (key === 'Delete' || key === 'Backspace')) {
      if (this.chosenText()) this.empty(event.target as HTMLInputElement);
    } else if (this.searchable()) {
      // The first letter replaces the chosen text that the closed box shows.
      if (!isOpen && key.length === 1) (event.target as HTMLInputElement).select();
      // Leaves the key its default action, so that letters reach the field and Home and End move
      // its cursor.
      return;
    } else if (isOpen && (key === 'Home' || key === 'End')) this.active.set(key === 'Home' ? 0 : last);
    else if (key.length === 1) this.jumpTo(key.toLowerCase(), event.timeStamp);
    else return;
    event.preventDefault();
  }

  /** To the entry that begins with what is being typed, or else to the next one with the last letter. */
  private jumpTo(letter: string, time: number): void {
    // Comes first, because opening places the highlight from which the search for the letter
    // starts.
    this.open();
    const word = (time - this.typed.time < TYPING_PAUSE ? this.typed.word : '') + letter;
    const beginningWith = (start: string) =>
      this.matches().flatMap(({ text }, at) => (text.toLowerCase().startsWith(start) ? [at] : []));
    // Take Bonn, Berlin, Bern with Bonn highlighted. "b" alone starts behind the highlight and
    // goes to Berlin. "e" soon after makes "be", which Berlin still fits, so it stays. "b" twice
    // makes "bb", which fits nothing, so the second one counts as a single letter and goes on to
    // the next B.
    const named = word.length > 1 ? beginningWith(word) : [];
    const found = named.length ? named : beginningWith(letter);
    const from = this.active() + (named.length ? 0 : 1);
    this.typed = { word: named.length ? word : letter, time };
    // Past the last fitting entry it begins again at the first; if nothing fits, the highlight
    // stays.
    this.active.update((active) => found.find((at) => at >= from) ?? found[0] ?? active);
  }

  /**
   * For changes by the user. `writeValue` sets `current` alone, so a value that comes from the
   * form is not reported back to it.
   */
  private change(value: unknown): void {
    this.current.set(value);
    this.reportChange(value);
    this.valueChange.emit(value);
  }
}
