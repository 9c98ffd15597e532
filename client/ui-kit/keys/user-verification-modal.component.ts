/*
 * Loads a contact's signing key, shows its fingerprint and stores the user's confirmation.
 * ngOnInit requests the key and hands the matching entry to showKey, which fills the signals for
 * the template and ends the loading state. verify then sends the same fingerprint bytes that were
 * displayed, and adds the answer to the store if it succeeded. A failed request or unreadable key
 * closes the dialog with an error, while a contact without a key keeps it open with that state.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  type OnInit,
  output,
  signal,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';

import { ab2base64, ab2HexString } from '@base/crypto/encodings';
import { getRSAKeyFingerprint, RSA_SSA_PublicKeyFromJWK } from '@base/crypto/key-formats';
import {
  DialogMessageKind,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import { type ComponentLog, LOG } from '@core/logging/log';
import { ApiError } from '@core/request/api-error';
import { VerifiedUserAction, VerifiedUserActionType } from '@core/store/verified-users';
import { EncryptionService } from '@crypto/encryption.service';
import type { UserPublicKey } from '@crypto/key-records';
import { SecurityService } from '@crypto/security.service';

import { DIALOG_PARTS } from '../modal/dialog-parts';
import { AccordionItemComponent } from '../panels/accordion-item.component';
import { SpinnerComponent } from '../spinner/spinner.component';

/**
 * Stands above the class because the LOG decorator takes it while the class is being defined.
 */
const name = 'UserVerificationModalComponent';

/** Shows a contact's key as text. The user compares it with what the contact sees, and vouches for it. */
@Component({
  selector: 'app-user-verification-modal',
  imports: [AccordionItemComponent, DIALOG_PARTS, SpinnerComponent],
  templateUrl: './user-verification-modal.component.html',
  styles: `
    code {
      display: block;
      padding-block: var(--space-2);
      color: var(--text);
      font-size: 1.125rem;
      font-weight: 700;
      line-height: 1.6;
      /* Lines end between two pairs, and read the same way in every language. */
      width: calc(round(down, 100%, 3ch) + 1px);
      word-break: break-all;
      direction: ltr;
    }

    app-accordion-item,
    strong {
      display: block;
      margin-block-start: var(--space-3);
    }

    strong {
      color: var(--text);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserVerificationModalComponent implements OnInit {
  /** The contact. */
  readonly userId = input<number | null>();
  readonly close = output<void>();
  private readonly security = inject(SecurityService);
  private readonly encryption = inject(EncryptionService);
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);
  private readonly store = inject(Store);
  private readonly destroyRef = inject(DestroyRef);

  protected readonly isLoading = signal(true);
  protected readonly userHasNoKey = signal(false);
  protected readonly alreadyVerified = signal(false);
  protected readonly isVerifying = signal(false);
  /**
   * Kept as raw bytes: the display derives hex from them and verify derives Base64, so both come
   * from one value.
   */
  private readonly fingerprint = signal<Uint8Array | undefined>(undefined);
  /**
   * Cuts the hex text into pairs, so "0aff10" becomes "0a:ff:10". It is undefined until the
   * fingerprint has been computed.
   */
  protected readonly userPublicKeyHexFingerprint = computed(() => {
    const bytes = this.fingerprint();
    return bytes && ab2HexString(bytes).match(/../g)!.join(':');
  });

  /**
   * Reads the userId once, so a later change of the input does not load another key. Without an id
   * nothing is requested.
   */
  ngOnInit(): void {
    const userId = this.userId();
    if (!userId) return;
    this.security
      .getPublicKeys([userId], 'signing')
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe((keys) => {
        // A failed request arrives as an ordinary value and not through the error channel, so it
        // has to be told apart by its class.
        if (keys instanceof ApiError) {
          console.error(`[ERROR] ${name}.ngOnInit error while retrieving user public key`);
          return this.giveUp();
        }
        void this.showKey(
          userId,
          keys.find((key) => key.userId === userId),
        );
      });
  }

  @LOG(name)
  getLog(): Promise<ComponentLog> {
    return Promise.resolve({
      userId: this.userId(),
      isLoading: this.isLoading(),
      userHasNoKey: this.userHasNoKey(),
      alreadyVerified: this.alreadyVerified(),
      userPublicKeyHexFingerprint: this.userPublicKeyHexFingerprint(),
    });
  }

  /**
   * Ends by closing the dialog after success and after a reported failure alike. The user has to
   * open it again for another attempt.
   */
  protected async verify(): Promise<void> {
    // Ignores a second click while the first is being stored. The flag is not reset here, since
    // the dialog closes afterwards.
    if (this.isVerifying()) return;
    const userId = this.userId();
    const fingerprint = this.fingerprint();
    this.isVerifying.set(true);
    // Without an id or a fingerprint no request is sent; the null takes the same failure branch as
    // a null answer.
    const record =
      userId && fingerprint
        ? await firstValueFrom(this.security.storeVerifiedKey(ab2base64(fingerprint), userId))
        : null;
    if (record === null || record instanceof ApiError) {
      console.error(`[ERROR] ${name}.verifyUser an error occured while trying to store verified key`);
      this.dialogs.showToastError(GlobalErrorKey.GeneralRequestError);
    } else {
      console.info(`[INFO] ${name}.verifyUser user ${userId} stored as verified contact`);
      const text = this.translate.instant('shared.components.userVerification.success') as string;
      this.dialogs.showToast(DialogMessageKind.success, text).subscribe();
      // Passes on the record from the answer, so the store learns of the contact only after
      // storing has succeeded.
      this.store.dispatch(new VerifiedUserAction(VerifiedUserActionType.ADD_VERIFIED_USER, record));
    }
    // The dialog may have been destroyed during the await, and Angular throws when a destroyed
    // output emits.
    if (!this.destroyRef.destroyed) this.close.emit();
  }

  private async showKey(userId: number, entry: UserPublicKey | undefined): Promise<void> {
    // Covers a contact missing from the answer as well as an entry with an empty key. Neither
    // closes the dialog: the template can tell the user through userHasNoKey.
    if (!entry?.publicKey) {
      console.error(`[ERROR] ${name}.ngOnInit user public key empty, userId: `, userId, entry);
      this.userHasNoKey.set(true);
      return this.isLoading.set(false);
    }
    try {
      const { publicKey: publicSigningKey } = entry;
      // The verified state and the fingerprint are both set before isLoading turns false, so the
      // template leaves the loading state with complete data. If one of these steps rejects, the
      // catch closes the dialog instead.
      this.alreadyVerified.set(await this.encryption.isUserVerified({ id: userId, publicSigningKey }));
      this.fingerprint.set(await getRSAKeyFingerprint(await RSA_SSA_PublicKeyFromJWK(publicSigningKey)));
      console.info(
        `[INFO] ${name}.ngOnInit succesffully generated fingperint for userId: `,
        userId,
        this.userPublicKeyHexFingerprint(),
      );
      this.isLoading.set(false);
    } catch {
      console.error(
        `[ERROR] ${name}.ngOnInit failed to generate fingerprint for user, userId: `,
        userId,
        entry,
      );
      this.giveUp();
    }
  }

  /** Without the key there is nothing to compare. */
  private giveUp(): void {
    this.dialogs.showToastError(GlobalErrorKey.GeneralRequestError);
    if (!this.destroyRef.destroyed) this.close.emit();
  }
}
