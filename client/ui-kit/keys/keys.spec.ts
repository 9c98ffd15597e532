/*
 * Tests the way from fingerprint bytes to emojis, and the dialog in which a user vouches for a
 * contact's key. The dialog tests share one helper that makes a real key pair, replaces the
 * services with small doubles, opens the dialog and waits for the fingerprint. It returns what the
 * tests look at, with a function that presses the confirming button and reports the outcome. Real
 * cryptography and the real reducer are kept, so the shown, stored and dispatched values are
 * compared from end to end.
 */
import { TestBed } from '@angular/core/testing';
import { provideStore, Store } from '@ngrx/store';
import { provideTranslateService } from '@ngx-translate/core';
import { firstValueFrom, of } from 'rxjs';

import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { ApiError } from '@core/request/api-error';
import { selectVerifiedUsers, verifiedUsersReducer } from '@core/store/verified-users';
import { EncryptionService } from '@crypto/encryption.service';
import { SecurityService } from '@crypto/security.service';

import { emojisOf } from './key-emojis';
import { UserVerificationModalComponent } from './user-verification-modal.component';

// The picture names begin with the list index plus one, so six zero bits give "01" and six set
// bits give "64". In the third case the bytes 04 10 41 split into 000001 four times, hence four
// times "02". The last case counts from 1 to 7 in groups that cross the byte borders.
it.each([
  [[0, 0, 0, 0, 0, 0], '01 01 01 01 01 01 01'],
  [[255, 255, 255, 255, 255, 255], '64 64 64 64 64 64 64'],
  [[0x04, 0x10, 0x41, 0, 0, 0], '02 02 02 02 01 01 01'],
  [[0b00000100, 0b00100000, 0b11000100, 0b00010100, 0b01100001, 0b11000000], '02 03 04 05 06 07 08'],
])('reads the emojis of the fingerprint %o', (bytes, numbers) => {
  // Fills up to 32 bytes, the length of a SHA-256 digest. The 42 bits that count end within byte
  // 5, so the filler must not affect the result.
  const emojis = emojisOf(new Uint8Array([...bytes, ...Array(26).fill(170)]));
  expect(emojis.map(({ image }) => image.slice(0, 2)).join(' ')).toBe(numbers);
});

describe('comparing a contact’s key', () => {
  // Opens the dialog for contact 7. Without settings, the contact has a key, is not verified yet,
  // and storing succeeds.
  async function open(settings: { hasKey?: boolean; isVerified?: boolean; answer?: unknown }) {
    const pair = await crypto.subtle.generateKey(
      {
        name: 'RSASSA-PKCS1-v1_5',
        modulusLength: 1024,
        publicExponent: new Uint8Array([1, 0, 1]),
        hash: 'SHA-256',
      },
      true,
      ['sign', 'verify'],
    );
    const publicKey = JSON.stringify(await crypto.subtle.exportKey('jwk', pair.publicKey));
    const storeVerifiedKey = vi.fn((keyFingerprint: string, userId: number) =>
      of('answer' in settings ? settings.answer : { userId, keyFingerprint }),
    );
    const toasts: string[] = [];
    TestBed.configureTestingModule({
      providers: [
        provideTranslateService(),
        provideStore({ verifiedUsers: verifiedUsersReducer }),
        { provide: EncryptionService, useValue: { isUserVerified: async () => !!settings.isVerified } },
        {
          provide: SecurityService,
          useValue: {
            // The other user's entry comes first and holds no JWK, so a dialog that took the first
            // entry instead of matching the userId would fail.
            getPublicKeys: () =>
              of([
                { userId: 8, publicKey: 'somebody else' },
                { userId: 7, publicKey: settings.hasKey === false ? '' : publicKey },
              ]),
            storeVerifiedKey,
          },
        },
        {
          provide: GlobalDialogMessageService,
          useValue: {
            // The push happens at the call, and of wraps its result because the dialog subscribes
            // to what showToast returns.
            showToast: (kind: DialogMessageKind) => of(toasts.push(DialogMessageKind[kind])),
            showToastError: (key: string) => toasts.push(key),
          },
        },
      ],
    });
    const fixture = TestBed.createComponent(UserVerificationModalComponent);
    let closed = 0;
    fixture.componentInstance.close.subscribe(() => closed++);
    // Set before the first change detection, because ngOnInit reads the userId once.
    fixture.componentRef.setInput('userId', 7);
    await fixture.whenStable();
    // Importing and hashing the key are promises that whenStable need not wait for, so the test
    // polls until the spinner has gone.
    await vi.waitFor(() => expect(document.querySelector('[role="dialog"] app-spinner')).toBeNull());
    const dialog = document.querySelector('[role="dialog"]')!;
    const buttons = [...dialog.querySelectorAll<HTMLButtonElement>('app-modal-footer button')];
    return {
      buttons,
      text: dialog.textContent,
      storeVerifiedKey,
      // Expects the confirming button in second place. The counter and the store are read after
      // the click has been worked through, so the result shows the final state.
      verify: async () => {
        buttons[1].click();
        await fixture.whenStable();
        const verified = await firstValueFrom(TestBed.inject(Store).select(selectVerifiedUsers));
        return { closed, toasts, verified: verified.map(({ userId }) => userId) };
      },
    };
  }

  it('vouches for the fingerprint that it shows', async () => {
    const { text, verify, storeVerifiedKey } = await open({});
    // Matches 32 hex pairs joined by colons, the whole fingerprint as the user reads it.
    const shown = /(?:[0-9a-f]{2}:){31}[0-9a-f]{2}/.exec(text)![0];
    expect(await verify()).toEqual({ closed: 1, toasts: ['success'], verified: [7] });
    // Decodes the Base64 text handed to storeVerifiedKey and writes it in the displayed form,
    // which proves that the stored bytes are the ones shown.
    const stored = Uint8Array.from(atob(storeVerifiedKey.mock.calls[0][0]), (byte) => byte.charCodeAt(0));
    expect(Array.from(stored, (byte) => byte.toString(16).padStart(2, '0')).join(':')).toBe(shown);
  });

  // Both forms of failure have to close the dialog with an error and leave the store without the
  // contact.
  it.each([new ApiError(), null])('keeps the contact unverified after the answer %o', async (answer) => {
    const { verify } = await open({ answer });
    expect(await verify()).toEqual({ closed: 1, toasts: ['RequestFailed'], verified: [] });
  });

  it.each([{ hasKey: false }, { isVerified: true }])(
    'offers nothing but to close for %o',
    async (settings) => {
      expect((await open(settings)).buttons).toHaveLength(1);
    },
  );
});
