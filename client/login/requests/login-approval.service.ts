/*
 * Answers login requests at the server and, where encryption is on, hands the user's keys to the
 * new device. The keys travel in two parts: the message with the private keys goes over the
 * socket, and the AES key that opens it goes with the approval, wrapped for that device. An
 * approval runs in a fixed order of packing, answering and sending. Failures in packing and
 * refusals by the server meet in `fail`, which logs them and tells the user.
 */
import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { AuthService } from '@api/auth/auth.service';
import { exportAES_Key, generateAES_Key } from '@base/crypto/aes';
import { DataEncoding } from '@base/crypto/enums';
import {
  compareRSA_PublicKeys,
  exportKeyAsStrJWK,
  RSA_OAEP_publicKeyFromPem,
} from '@base/crypto/key-formats';
import { encryptRSA_OAEP } from '@base/crypto/rsa';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptionService } from '@crypto/encryption.service';
import { SecurityService } from '@crypto/security.service';
import type { AuthRequest } from '@e2ee/own-devices/auth-records';
import { AuthSocketService } from '@e2ee/own-devices/auth-socket.service';
import { KeySyncMessageKeyObject, KeySyncMessageObject } from '@e2ee/own-devices/key-sync-message';
import { firstValueFrom } from 'rxjs';

/** Carries out the user's answer to a new device's login, and tells them how it went. */
@Injectable({ providedIn: 'root' })
export class LoginApprovalService {
  private readonly auth = inject(AuthService);
  private readonly session = inject(TolvarinService);
  private readonly socket = inject(AuthSocketService);
  private readonly encryption = inject(EncryptionService);
  private readonly security = inject(SecurityService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly router = inject(Router);

  /** Yields whether the device is let in. The keys are packed first: an approval cannot be taken back. */
  async approve(request: AuthRequest): Promise<boolean> {
    // Null stands for an account without encryption: the approval then carries no wrapped key, and
    // no message is sent.
    let keys: { message: KeySyncMessageObject; wrappedKey: string } | null;
    try {
      keys = this.session.encryptionEnabled ? await this.packKeys(request) : null;
    } catch (error) {
      // At this point the server has heard nothing, so the request is still open and can be
      // answered again.
      return this.fail('[ERROR] An error occured while creating the KeySyncMessage : ', error);
    }
    const answer = await firstValueFrom(this.auth.verify(request.authSecret, 'accept', keys?.wrappedKey));
    // If the answer was lost, the device may still be in, and then waits for its keys.
    if (keys && (answer === true || answer.isUnanswered)) this.socket.emitEncryptedData(keys.message);
    if (answer !== true) return this.fail('[ERROR] Unbale to accept auth_request, server response:', answer);
    // The device is in by now, so the toast is a mere offer. Its Ok leads to the list of devices,
    // and the method does not wait for it.
    this.messages
      .showToastWithHtml(
        DialogMessageKind.info,
        'login.loginForm.device.authorized',
        undefined,
        'login.loginForm.device.showDevices',
      )
      .subscribe((reaction) => {
        if (reaction === ErrorMessageReaction.Ok) void this.router.navigate(['client-settings', 'devices']);
      });
    return true;
  }

  async deny({ authSecret }: AuthRequest): Promise<void> {
    // Counted before the server answers, so a denial that fails to arrive counts as well.
    this.socket.increaseSpamProtectionCounter();
    const answer = await firstValueFrom(this.auth.verify(authSecret, 'deny'));
    if (answer !== true) this.fail("[ERROR] Couldn't deny auth_request, server response:", answer);
  }

  /**
   * Encrypts the private keys with a fresh AES key, and that key with the device's RSA public key.
   * RSA can take just a short input, so it wraps the AES key and not the keys themselves. Throws
   * when a needed key is absent or does not match, which `approve` turns into a failure.
   */
  private async packKeys({ deviceId, devicePublicKey }: AuthRequest) {
    const [stored, publicKey, privateKey, signingKey] = await Promise.all([
      firstValueFrom(this.security.getPrivateKey('encryption', 'pem')),
      this.encryption.getPublicEncKey(),
      this.encryption.getPrivateEncKey(),
      this.encryption.getPrivateSigningKey(),
    ]);
    // The signing key is left out of this check on purpose of the code below, which sends the
    // message without it when there is none.
    if (stored instanceof ApiError || !stored || !publicKey || !privateKey)
      throw new Error('A key is missing.');
    // The server's copy comes as PEM and is first turned into a key, so that two keys are compared
    // and not two spellings. On a mismatch nothing is packed, and the device is not let in.
    if (!(await compareRSA_PublicKeys(await RSA_OAEP_publicKeyFromPem(stored.publicKey), publicKey))) {
      throw new Error(
        "[ERROR] Can't send private key to requesting device because the local public key doesn't match the key from the server",
      );
    }
    const keys = new KeySyncMessageKeyObject(
      await exportKeyAsStrJWK(privateKey),
      signingKey ? await exportKeyAsStrJWK(signingKey) : undefined,
    );
    // Made anew for this approval, so a wrapped key opens the one message it was made for.
    const communicationKey = await generateAES_Key(true);
    return {
      message: await new KeySyncMessageObject(deviceId).encrypt(keys, communicationKey),
      wrappedKey: await encryptRSA_OAEP(
        devicePublicKey,
        await exportAES_Key(communicationKey),
        DataEncoding.BASE64,
      ),
    };
  }

  /**
   * The return type is the literal false, which lets `approve` report a failure and end in one
   * statement. A missing second factor has its own text because the user can do something about
   * it; other causes share the general one.
   */
  private fail(line: string, cause: unknown): false {
    console.error(line, cause);
    if (cause instanceof ApiError && cause.shortMessage === ServerErrorCode.NoSecondFactor)
      this.messages
        .showToastWithHtml(DialogMessageKind.error, 'login.loginForm.error.noSecondFactor')
        .subscribe();
    else this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
    return false;
  }
}
