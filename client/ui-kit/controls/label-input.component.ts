import {
  booleanAttribute,
  ChangeDetectionStrategy,
  ChangeDetectorRef,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconComponent } from '../icon/icon.component';
import { FormCare } from '../modal/form-care';
import { withLatinDigits } from '../text/latin-digits';
import { afterPress } from './after-press';
import { FormControlBase, provideFormControl } from './form-control';

let lastId = 0;

/** A text field whose label makes room for the text. Whether the text is valid, the host decides. */
@Component({
  selector: 'app-label-input',
  imports: [IconComponent, TranslatePipe],
  templateUrl: './label-input.component.html',
  styleUrl: './label-input.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [provideFormControl(() => LabelInputComponent)],
  host: {
    // The id belongs to the field, which a label elsewhere may name.
    '[attr.id]': 'null',
    '[class.has-value]': 'hasValue()',
    '[class.focus]': 'focus()',
    '[class.blurred]': 'blurred()',
    '[class.disabled]': 'disabled()',
    '[class.has-error]': 'error()',
  },
})
export class LabelInputComponent extends FormControlBase<string | null> {
  /** Read once, when the field is first shown. */
  readonly type = input<string | null>();
  readonly placeholder = input<string | null | undefined>('');
  /** Already translated. */
  readonly label = input<string | null>();
  readonly id = input<string | null>();
  readonly name = input<string | null>();
  readonly maxLength = input<number | null>();
  /** For a number in a text field: there the host sees invalid input, which type "number" hides from it. */
  readonly numeric = input(false, { transform: booleanAttribute });
  /** False marks the field as wrong. Null and true look alike. */
  readonly valid = input<boolean | null>();
  /** Tells screen readers. In a form, Angular's validator of the same name does the checking. */
  readonly required = input(false, { transform: booleanAttribute });
  /** Marks the field while it is empty. */
  readonly emailError = input(false);
  /** For the browser's password store. */
  readonly autocomplete = input<string | null>();
  /** The user sends the form. */
  readonly enter = output<void>();
  readonly cleared = output<void>();
  private readonly changes = inject(ChangeDetectorRef);
  private readonly form = inject(FormCare);

  protected readonly value = signal('');
  protected readonly focus = signal(false);
  protected readonly blurred = signal(false);
  protected readonly disabled = signal(false);
  /** Set once the user has switched between hidden and readable text. */
  private readonly switchedType = signal<'text' | 'password' | null>(null);
  /** Enter was pressed in this field. One that opened the field is only released in it, and does not count. */
  protected isEnterDown = false;

  private readonly ownId = `label-input-${++lastId}`;
  protected readonly fieldId = computed(() => this.id() || this.ownId);
  protected readonly shownType = computed(() => this.switchedType() ?? (this.type() || 'text'));
  protected readonly hasValue = computed(() => this.value().length > 0);
  protected readonly error = computed(() => this.valid() === false);
  protected readonly hasSwitch = computed(() => this.shownType() === 'password' || !!this.switchedType());
  protected readonly hasErrorMark = computed(
    () => (this.error() && this.blurred() && !this.hasSwitch()) || (this.emailError() && !this.hasValue()),
  );
  protected readonly hasClearButton = computed(
    () =>
      !this.hasErrorMark() &&
      !this.error() &&
      !this.hasSwitch() &&
      !this.disabled() &&
      (this.focus() || this.hasValue()),
  );

  private readonly field = viewChild.required<ElementRef<HTMLInputElement>>('field');

  constructor() {
    super();
    // An e-mail field reports its text without blanks. Writing that back would remove them and move the caret.
    effect(() => {
      const field = this.field().nativeElement;
      if (field.value !== this.value()) field.value = this.value();
    });
  }

  override writeValue(value: string | null): void {
    this.value.set(value ?? '');
  }

  override setDisabledState(isDisabled: boolean): void {
    this.disabled.set(isDisabled);
  }

  /** Turns Arabic and Japanese digits into 0–9, which browsers do not. */
  protected takeDigits(event: InputEvent): void {
    if (!event.data || !(this.numeric() || this.type() === 'number')) return;
    const text = withLatinDigits(event.data);
    if (text === event.data) return;
    event.preventDefault();
    document.execCommand('insertText', false, text);
  }

  protected edit(value: string): void {
    this.value.set(value);
    this.reportChange(value);
  }

  /** While a number has the focus, the wheel would change it in place of scrolling the page. */
  protected scrollPast(): void {
    if (this.type() === 'number') this.field().nativeElement.blur();
  }

  protected leave(): void {
    this.blurred.set(true);
    this.focus.set(false);
    this.isEnterDown = false;
    afterPress(() => {
      this.reportTouched();
      this.changes.markForCheck();
    });
  }

  protected releaseEnter(): void {
    if (this.isEnterDown && this.form.checkFinished()) this.enter.emit();
    this.isEnterDown = false;
  }

  protected clear(field: HTMLInputElement): void {
    field.focus();
    // Lets a form refuse it, like a Delete key.
    const deletion = { inputType: 'deleteContent', bubbles: true, cancelable: true };
    if (!field.dispatchEvent(new InputEvent('beforeinput', deletion))) return;
    this.edit('');
    this.cleared.emit();
  }

  protected switchVisibility(): void {
    this.switchedType.set(this.shownType() === 'password' ? 'text' : 'password');
  }
}
