import { Directive, forwardRef, type Type } from '@angular/core';
import { type ControlValueAccessor, NG_VALIDATORS, NG_VALUE_ACCESSOR, type Validator } from '@angular/forms';

/** Makes a component the value accessor and the validator of its own element. */
export const provideFormControl = (component: () => Type<FormControlBase<any>>) =>
  [NG_VALUE_ACCESSOR, NG_VALIDATORS].map((provide) => ({
    provide,
    useExisting: forwardRef(component),
    multi: true,
  }));

/** Base of the kit's form values: it reports changes and never an error of its own. */
@Directive()
export abstract class FormControlBase<T> implements ControlValueAccessor, Validator {
  protected reportChange: (value: T) => void = () => undefined;
  protected reportTouched: () => void = () => undefined;

  abstract writeValue(value: T): void;
  abstract setDisabledState(isDisabled: boolean): void;

  registerOnChange(report: (value: T) => void): void {
    this.reportChange = report;
  }

  registerOnTouched(report: () => void): void {
    this.reportTouched = report;
  }

  validate(): null {
    return null;
  }
}
