import {
  ChangeDetectionStrategy,
  Component,
  type ElementRef,
  model,
  type OnInit,
  output,
  viewChildren,
} from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { withLatinDigits } from '../text/latin-digits';

/** Six fields for the digits of a one-time code. It reports what the fields show and takes nothing in. */
@Component({
  selector: 'app-otp-input',
  imports: [TranslatePipe],
  template: `
    @for (place of places; track place) {
      <input
        #field
        type="text"
        inputmode="numeric"
        maxlength="1"
        [attr.autocomplete]="$first ? 'one-time-code' : 'off'"
        [attr.aria-label]="'shared.components.otpInput.digit' | translate: { number: place + 1 }"
        (input)="edit(place)"
        (paste)="paste($event)"
        (keydown.backspace)="stepBack($event, place)"
        (keyup.enter)="handIn()"
        (focus)="field.select()"
        (mousedown)="unmark(field)"
        (click)="field.select()"
      />
    }
  `,
  styles: `
    :host {
      display: flex;
      justify-content: center;
      gap: var(--space-2);
      /* The digits of a code stand in the same order in every language. */
      direction: ltr;
    }

    input {
      width: 2.75rem;
      min-width: 0;
      height: var(--field-labelled);
      padding: 0;
      border: 0;
      border-radius: var(--radius-m);
      outline: none;
      background: var(--sheet);
      box-shadow: inset 0 0 0 1px var(--line-control);
      font: var(--type-title);
      text-align: center;
      transition: box-shadow var(--motion-fast);
    }

    input:hover {
      box-shadow: inset 0 0 0 1px var(--text-soft);
    }

    input:focus {
      box-shadow: inset 0 0 0 2px var(--focus);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { role: 'group' },
})
export class OtpInputComponent implements OnInit {
  /** The digits of all fields in their order; shorter than six while one is empty. */
  readonly value = model<string | null | undefined>('');
  readonly enter = output<void>();

  protected readonly places = [0, 1, 2, 3, 4, 5];
  private readonly fields = viewChildren<ElementRef<HTMLInputElement>>('field');

  ngOnInit(): void {
    this.value.set('');
  }

  /** Removes the selection before a click, which would otherwise undo the one that follows. */
  protected unmark(field: HTMLInputElement): void {
    field.setSelectionRange(0, 0);
  }

  protected edit(place: number): void {
    const field = this.fieldAt(place)!;
    field.value = digitsOf(field.value);
    if (field.value) this.fieldAt(place + 1)?.focus();
    this.report();
  }

  /** A whole code fills all fields, whichever of them has the focus. */
  protected paste(event: ClipboardEvent): void {
    const code = digitsOf(event.clipboardData?.getData('text') ?? '');
    if (code.length !== this.places.length) return;
    event.preventDefault();
    for (const place of this.places) this.fieldAt(place)!.value = code[place];
    this.fieldAt(code.length - 1)!.focus();
    this.report();
  }

  /** Backspace in an empty field moves back without deleting there. */
  protected stepBack(event: Event, place: number): void {
    const previous = this.fieldAt(place - 1);
    if (!previous || this.fieldAt(place)!.value) return;
    event.preventDefault();
    previous.focus();
  }

  /** Moves the focus to the first field, so that a code typed after a refusal replaces the old one. */
  protected handIn(): void {
    if (this.fields().every(({ nativeElement }) => nativeElement.value)) this.fieldAt(0)!.focus();
    this.enter.emit();
  }

  private report(): void {
    this.value.set(this.places.map((place) => this.fieldAt(place)!.value).join(''));
  }

  private fieldAt(place: number): HTMLInputElement | undefined {
    return this.fields()[place]?.nativeElement;
  }
}

const digitsOf = (text: string): string => withLatinDigits(text).replace(/\D/g, '');
