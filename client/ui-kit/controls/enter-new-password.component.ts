/*
 * Keeps a new password and its repetition and works out which rules they meet. The two change
 * methods store a text in a signal and then tell the host whether every rule is met; the rules are
 * computed from both texts and the policy, so they are current as soon as a text is stored. A
 * reset by the host empties both fields through the same path, so it is followed by a verdict too.
 */
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  model,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';

import { StringUtils } from '@base/text/string-utils';
import { defaultPasswordRestrictions, type PasswordRestrictions } from '@core/models/company/company';
import { TranslatePipe } from '@ngx-translate/core';

import { IconComponent } from '../icon/icon.component';
import { LabelInputComponent } from './label-input.component';

interface Rule {
  text: string;
  /**
   * Display only. A hidden rule can still be unmet and then counts against the password.
   */
  isShown: boolean;
  isMet: boolean;
}

const RULE_TEXTS = 'shared.components.newPassword.validation.';

/** Asks for a new password twice and tells which of the organisation's rules it meets. */
@Component({
  selector: 'app-enter-new-password',
  imports: [FormsModule, IconComponent, LabelInputComponent, TranslatePipe],
  templateUrl: './enter-new-password.component.html',
  styleUrl: './enter-new-password.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EnterNewPasswordComponent {
  readonly passwordRestrictions = input.required<PasswordRestrictions>();
  readonly placeholder = input<string | null>();
  readonly label = input<string | null>();
  readonly repeatPlaceholder = input<string | null>();
  readonly repeatLabel = input<string | null>();
  readonly password = model<string | null>('');
  /** Set to true by the host to empty both fields; goes back to false by itself. */
  readonly reset = model<boolean | null>(false);
  readonly focusOnInit = input(false);
  /** Translation key of the rule that both fields must agree. */
  readonly passwordMatchesString = input<string | null>();
  readonly disabled = input(false);
  readonly errorText = input<string | null>();
  /** After every change: whether all rules are met. */
  readonly passwordValidated = output<boolean>();
  readonly submit = output<void>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected readonly repetition = signal('');
  /** Guidelines that are switched off keep their values, but the usual ones apply. */
  private readonly policy = computed(() =>
    (this.passwordRestrictions().pw_restrictions ?? true)
      ? this.passwordRestrictions()
      : defaultPasswordRestrictions,
  );
  /**
   * Uses || because a length of 0 must also give the usual one, which ?? would let through.
   */
  protected readonly minLength = computed(
    () => this.policy().pw_min_length || defaultPasswordRestrictions.pw_min_length,
  );
  protected readonly rules = computed<Rule[]>(() => {
    // Only pw_restrictions set to false brings in the usual policy; a missing value counts as
    // switched on.
    const { pw_min_length, pw_uppercase_lowercase, pw_specialchars, pw_numbers } = this.policy();
    const password = this.password() ?? '';
    // A rule that is off counts as met, so report can ask all of them alike. The tests are passed
    // as bare functions and therefore must not use "this".
    const when = (isOn: boolean | undefined, text: string, test: (password: string) => boolean): Rule => ({
      text: RULE_TEXTS + text,
      isShown: !!isOn,
      isMet: !isOn || test(password),
    });
    return [
      {
        text: RULE_TEXTS + 'minLength',
        // A policy without a length still asks for the usual one.
        isShown: !!pw_min_length,
        isMet: StringUtils.stringHasMinLength(password, this.minLength()),
      },
      {
        text: this.passwordMatchesString() || RULE_TEXTS + 'passwordMatches',
        isShown: true,
        isMet: password !== '' && this.repetition() === password,
      },
      when(pw_uppercase_lowercase, 'uppercaseLowercase', StringUtils.stringHasLowerAndUppercase),
      when(pw_specialchars, 'specialChars', StringUtils.stringHasSpecialChars),
      when(pw_numbers, 'numbers', StringUtils.stringHasNumbers),
    ];
  });

  constructor() {
    // Runs once, after the first drawing, when the field exists. A later change of focusOnInit has
    // no effect.
    afterNextRender(() => {
      if (this.focusOnInit()) this.element.querySelector('input')?.focus();
    });
    effect(() => {
      if (!this.reset()) return;
      this.repetition.set('');
      this.changePassword('');
      // Needed for more than the host: report has read the rules within this effect, so typing
      // would run it again and empty the fields once more. Setting false causes one further run,
      // which stops at the check above and depends on reset alone.
      this.reset.set(false);
    });
  }

  protected changePassword(password: string): void {
    this.password.set(password);
    this.report();
  }

  protected changeRepetition(repetition: string): void {
    this.repetition.set(repetition);
    this.report();
  }

  /**
   * Called only by the two methods above: a change of the policy, or of the password by the host,
   * updates the rules but emits nothing.
   */
  private report(): void {
    this.passwordValidated.emit(this.rules().every(({ isMet }) => isMet));
  }
}
