/*
 * Drives the password component through a host that binds it as an application would, and reads
 * the last verdict that it emitted. A helper sets up the test module, passes the restrictions,
 * fills both fields and lets the page settle; the tests then compare the verdict, or what a reset
 * leaves behind. Change detection runs without zones, so the host keeps its bound values in
 * signals.
 */
import { ChangeDetectionStrategy, Component, provideZonelessChangeDetection, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import type { PasswordRestrictions } from '@core/models/company/company';
import { provideTranslateService } from '@ngx-translate/core';
import { EnterNewPasswordComponent } from './enter-new-password.component';

@Component({
  imports: [EnterNewPasswordComponent],
  template: `<app-enter-new-password
    [passwordRestrictions]="restrictions()"
    [(password)]="password"
    [(reset)]="reset"
    (passwordValidated)="verdict = $event"
  />`,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class HostComponent {
  readonly restrictions = signal<PasswordRestrictions>({});
  readonly password = signal<string | null>('');
  readonly reset = signal<boolean | null>(false);
  verdict?: boolean;
}

/**
 * The repetition equals the password unless given, so a verdict of false then comes from another
 * rule. The module can be configured only before its first component is created, so a second call
 * within a test needs a reset in between.
 */
async function enter(restrictions: PasswordRestrictions, password: string, repetition = password) {
  TestBed.configureTestingModule({
    providers: [provideZonelessChangeDetection(), provideTranslateService()],
  });
  const fixture = TestBed.createComponent(HostComponent);
  const host = fixture.componentInstance;
  host.restrictions.set(restrictions);
  await fixture.whenStable();
  const fields = [...(fixture.nativeElement as HTMLElement).querySelectorAll('input')];
  [password, repetition].forEach((text, index) => {
    fields[index].value = text;
    // Setting the value from code fires no event, and the form listens for one. The first field
    // alone yields false, as the repetition is still empty; the verdict after the second replaces
    // it.
    fields[index].dispatchEvent(new Event('input'));
  });
  await fixture.whenStable();
  return { host, fixture, fields };
}

describe('EnterNewPasswordComponent', () => {
  // Except in the rows about length, the passwords have at least eight characters, so that only
  // the named rule can fail. "abcdefg" has seven and fails although the policy says 0; "abcdefghi"
  // has nine where ten are asked for.
  it.each<[string, PasswordRestrictions, string, boolean]>([
    ['eight characters when no length is asked for', { pw_min_length: 0 }, 'abcdefg', false],
    ['', {}, 'abcdefgh', true],
    ['the length of the organisation', { pw_min_length: 10 }, 'abcdefghi', false],
    ['no umlaut as capital letter', { pw_uppercase_lowercase: true }, 'Äbcdefgh', false],
    ['no tilde as special character', { pw_specialchars: true }, 'abcdefg~', false],
    ['a space as special character', { pw_specialchars: true }, 'abcd efgh', true],
    ['no guideline that is switched off', { pw_restrictions: false, pw_numbers: true }, 'abcdefgh', true],
    ['a digit', { pw_numbers: true }, 'abcdefgh', false],
  ])('takes %s', async (_, restrictions, password, verdict) => {
    expect((await enter(restrictions, password)).host.verdict).toBe(verdict);
  });

  it('wants the same text twice, and is not valid any more once emptied', async () => {
    // The texts differ only in the case of the last letter.
    expect((await enter({}, 'abcdefgh', 'abcdefgH')).host.verdict).toBe(false);
    TestBed.resetTestingModule();
    const { host, fixture, fields } = await enter({}, 'abcdefgh');
    host.reset.set(true);
    await fixture.whenStable();
    // The verdict was true before. The reset reports again, and two empty fields do not count as a
    // match.
    expect([host.verdict, host.password(), host.reset()]).toEqual([false, '', false]);
    expect(fields.map(({ value }) => value)).toEqual(['', '']);
  });
});
