import { Directive, forwardRef } from '@angular/core';
import { NG_VALIDATORS, type AbstractControl, type ValidationErrors, type Validator } from '@angular/forms';
import { KEY_LENGTH, TOKEN_LENGTH } from '@api/auth/register.service';

/** Accepts what is as long as a registration token or an activation key. */
@Directive({
  selector: '[appTokenLength]',
  providers: [{ provide: NG_VALIDATORS, useExisting: forwardRef(() => TokenLengthDirective), multi: true }],
})
export class TokenLengthDirective implements Validator {
  validate({ value }: AbstractControl<string | null>): ValidationErrors | null {
    return [TOKEN_LENGTH, KEY_LENGTH].includes((value ?? '').trim().length) ? null : { length: false };
  }
}
