import type { ConnectedPosition } from '@angular/cdk/overlay';
import { ChangeDetectionStrategy, Component, ElementRef, inject, input, model } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { PopoverComponent } from '@kit/popover/popover.component';
import { PopoverDirective } from '@kit/popover/popover.directive';
import { type Option, SelectBoxComponent } from '@kit/selection/select-box.component';
import { TranslatePipe } from '@ngx-translate/core';

/** One control of a form. All texts are translation keys. */
export interface RecordField<T> {
  key: keyof T;
  label: string;
  /** A line of text without one; a select box with `options`. */
  kind?: 'password' | 'checkbox' | 'lines';
  options?: Option<string>[];
  hint?: string;
  /** Formatted text behind an icon. */
  info?: string;
  /** Starts a new group of fields. */
  heading?: string;
  required?: boolean;
  numeric?: boolean;
  /** Shares its row with other such fields. */
  isShort?: boolean;
}

const isMissing = <T>(record: T, { key, required }: RecordField<T>): boolean =>
  !!required && String(record[key] ?? '') === '';

export const hasRequiredValues = <T>(record: T, fields: readonly RecordField<T>[]): boolean =>
  !fields.some((field) => isMissing(record, field));

/** The names of the fields, for `injectSharedEdits`. */
export const namesOf = <T>(fields: readonly RecordField<T>[]): Record<keyof T, string> =>
  Object.fromEntries(fields.map(({ key, label }) => [key, label])) as Record<keyof T, string>;

/** The controls for a table of fields. Each change yields a copy of the record. */
@Component({
  selector: 'app-record-fields',
  imports: [
    CheckboxComponent,
    FormsModule,
    IconButtonComponent,
    LabelInputComponent,
    PopoverComponent,
    PopoverDirective,
    SelectBoxComponent,
    TranslatePipe,
  ],
  templateUrl: './record-fields.component.html',
  styleUrl: './record-fields.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RecordFieldsComponent<T extends object> {
  readonly fields = input.required<readonly RecordField<T>[]>();
  readonly record = model.required<T>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected readonly besideIcon: ConnectedPosition[] = [
    { originX: 'end', originY: 'center', overlayX: 'start', overlayY: 'center' },
    { originX: 'end', originY: 'bottom', overlayX: 'end', overlayY: 'top' },
  ];

  /** Leads to the first required field without a value. */
  focusMissing(): void {
    const place = this.fields().findIndex((field) => isMissing(this.record(), field));
    this.element.querySelectorAll('.field')[place]?.querySelector<HTMLElement>('input, textarea')?.focus();
  }

  protected textOf({ key }: RecordField<T>): string {
    return String(this.record()[key] ?? '');
  }

  protected set({ key }: RecordField<T>, value: unknown): void {
    this.record.update((record) => ({ ...record, [key]: value }));
  }
}
