/*
 * Turns the socket events of a login approval and a private-key sync into typed streams, and sends
 * the matching messages the other way. A login announcement is completed with details fetched from
 * the server before it is published, while a verdict goes out directly on the stream for its
 * action. An accepted verdict may carry an RSA-wrapped AES key, which is opened with one of the
 * registered key pairs and filed under its signature. Encrypted messages wait under that same
 * signature, so the private keys come out once both halves have arrived, whichever was first.
 */
import { inject, Injectable } from '@angular/core';
import { AuthService } from '@api/auth/auth.service';
import { getAESKeySignature, importAES_Key } from '@base/crypto/aes';
import { DataEncoding } from '@base/crypto/enums';
import { isUsualRsaKey, RSA_OAEP_PublicKeyFromJWK } from '@base/crypto/key-formats';
import { decryptRSA_OAEP } from '@base/crypto/rsa';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { float, type Json, text } from '@core/models/reading';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { filter, firstValueFrom, map, type Observable, Subject } from 'rxjs';
import {
  type AuthApproval,
  type AuthRequest,
  AuthRequestAction,
  type CodeProtectedKey,
  type DeviceAddress,
  type PrivateKeyRequest,
  type ReceivedKeys,
} from './auth-records';
import { KeySyncMessageObject } from './key-sync-message';

const COOLDOWN_TIME = 120_000;
const MAX_DENIED_AUTH_REQUESTS = 3;
const ACKNOWLEDGEMENT_MS = 10_000;

/** What a user's devices tell each other when a new one logs in or asks for the private key, for both ends. */
@Injectable({ providedIn: 'root' })
export class AuthSocketService {
  private readonly push = inject(SocketConnectionService);
  private readonly auth = inject(AuthService);
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(GlobalDialogMessageService);

  /**
   * The Subjects keep no past value, so a listener has to subscribe before the event it waits for.
   */
  readonly authRequested$ = new Subject<AuthRequest>();
  readonly authRequestVerified$ = new Subject<AuthApproval>();
  /** The reason is the server's code, if not the user but the server has refused. */
  readonly authRequestDenied$ = new Subject<{ authSecret: string; reason?: string }>();
  readonly authRequestCanceled$ = new Subject<{ authSecret: string }>();
  readonly userPrivateKeyReceived$ = new Subject<ReceivedKeys>();
  /**
   * The initialisers from here on call `events`, which reads `push` at once, so `push` must stay
   * declared above them.
   */
  readonly privateKeyRequest$ = this.events(SocketEvent.KeySyncRequest).pipe(map(readKeyRequest));
  readonly privateKeyRequestAbort$ = this.events(SocketEvent.KeySyncAbort);
  readonly keySyncPayload$ = this.events(SocketEvent.KeySyncPayload).pipe(map(readKeyAnswer));
  readonly newDeviceConnected$ = this.events(SocketEvent.NewDeviceConnected).pipe(map(readDevice));
  readonly deviceDisconnected$ = this.events(SocketEvent.DeviceDisconnected).pipe(map(readDevice));

  /** Both by the id of the key: a message and its key arrive in either order. */
  private readonly communicationKeys = new Map<string, CryptoKey>();
  /**
   * A message leaves this map when a decryption attempt takes it, and returns if that attempt
   * fails.
   */
  private readonly encryptedDataFromDevice = new Map<string, KeySyncMessageObject[]>();
  private readonly tempKeypairs = new Set<CryptoKeyPair>();
  /** Secrets of requests whose device is still looked up. One that ends meanwhile is never shown. */
  private readonly announced = new Set<string>();
  private spamProtectionCounter = 0;

  constructor() {
    this.events(SocketEvent.AuthRequested).subscribe((event) => void this.handleAuthRequestedEvent(event));
    this.events(SocketEvent.AuthRequestVerified).subscribe((event) => this.handleAuthRequestVerified(event));
    // The message is stored before the attempt because `tryToDecrypt` reads only from the map.
    // Without a key yet, it simply stays there until `unwrap` files one under the same id.
    this.events(SocketEvent.EncryptedDataFromDevice).subscribe((event) => {
      const message = new KeySyncMessageObject().deserialize(event);
      this.keepWaiting(message);
      void this.tryToDecrypt(message.enc_key_sig);
    });
  }

  /** Tells the server that this connection waits for the verdict on a device's login. Null if it does not answer in time. */
  emitPreauth(deviceId: string): Promise<boolean | null> {
    return new Promise((resolve) => {
      // Whichever comes first settles the promise. An acknowledgement after 12 seconds changes
      // nothing, since null was already given at 10.
      setTimeout(() => resolve(null), ACKNOWLEDGEMENT_MS);
      this.push.emit(SocketEvent.Preauth, deviceId, (isTaken: unknown) => resolve(!!isTaken));
    });
  }

  emitEncryptedData(message: KeySyncMessageObject): void {
    this.push.emit(SocketEvent.SendEncryptedDataToDevice, message);
  }

  emitKeySyncRequest(): void {
    this.emitAsDevice(SocketEvent.KeySyncRequest);
  }

  emitKeySyncAbort(): void {
    this.emitAsDevice(SocketEvent.KeySyncAbort);
  }

  emitKeySyncPayload(key: CodeProtectedKey): void {
    this.emitAsDevice(SocketEvent.KeySyncPayload, {
      encrypted_private_key: key.encryptedPrivateKey,
      encrypted_private_key_jwk: key.encryptedPrivateKeyJWK,
    });
  }

  /**
   * Register the pair before the verdict can arrive: `unwrap` tries only the pairs present at that
   * moment, and a wrapped key that none of them opens is not kept for later.
   */
  addTempRSAKeyPair(pair: CryptoKeyPair): void {
    this.tempKeypairs.add(pair);
  }

  /**
   * Communication keys already unwrapped with this pair stay usable.
   */
  removeTemRSAKeyPair(pair: CryptoKeyPair): void {
    this.tempKeypairs.delete(pair);
  }

  /** Counts a denial. After a few, whoever keeps asking is not heard for a while. */
  increaseSpamProtectionCounter(): void {
    // With a limit of 3, the first and second denial only count. The third brings the counter to
    // 3, which shows the toast, starts the cooldown and makes `handleAuthRequestedEvent` drop new
    // requests.
    if (++this.spamProtectionCounter < MAX_DENIED_AUTH_REQUESTS) return;
    console.warn('[WARNING] Activated spam protection after third auth request denial.');
    this.messages
      .showToastWithHtml(DialogMessageKind.info, 'login.loginForm.device.spamProtectection')
      .subscribe();
    // Nothing else lowers the counter, so one or two denials stay counted however much time passes
    // between them.
    setTimeout(() => (this.spamProtectionCounter = 0), COOLDOWN_TIME);
  }

  /**
   * An event without arguments yields an empty object, so the readers can destructure it without
   * throwing.
   */
  private events(name: SocketEvent): Observable<Json> {
    return this.push.socketEvents$.pipe(
      filter(({ type }) => type === name),
      map(({ payload }) => payload[0] ?? {}),
    );
  }

  /**
   * Device id and client secret always come first, then the extra arguments; a key-sync payload is
   * therefore the third.
   */
  private emitAsDevice(event: SocketEvent, ...args: unknown[]): void {
    this.push.emit(event, this.session.deviceId, this.session.clientSecret, ...args);
  }

  private async handleAuthRequestedEvent(event: Json): Promise<void> {
    if (this.spamProtectionCounter >= MAX_DENIED_AUTH_REQUESTS) return;
    const authSecret = text(event.auth_secret);
    this.announced.add(authSecret);
    try {
      const asker = await firstValueFrom(this.auth.getDeviceByAuthSecret(authSecret));
      // The call hands back an `ApiError` as a value. Throwing it here sends it down the same path
      // as a rejected call or an unreadable key: logged, and nothing published.
      if (asker instanceof ApiError) throw new Error(`${asker.shortMessage}, ${asker.message}`);
      const devicePublicKey = await RSA_OAEP_PublicKeyFromJWK(asker.devicePublicKey);
      if (!isUsualRsaKey(devicePublicKey)) throw new Error('The key of the device has an unusual form.');
      // Checked after the last await, so no verdict can slip in between this test and the
      // publication below.
      if (!this.announced.has(authSecret)) return;
      const { ipAddress, deviceId, appName } = asker.deviceWantingAuth;
      this.authRequested$.next({
        authType: text(event.auth_type),
        authSecret,
        devicePublicKey,
        devicePublicKeyStr: asker.devicePublicKey,
        requestIP: ipAddress,
        deviceId,
        requestTime: new Date(),
        appType: appName,
        location: asker.ipGeolocation,
      });
    } catch (error) {
      console.error(
        "[ERROR] AuthSocketService.handleAuthRequestedEvent Received auth_requested but couldn't retrieve requesting device information.",
        error,
      );
    } finally {
      this.announced.delete(authSecret);
    }
  }

  private handleAuthRequestVerified(event: Json): void {
    // The cast checks nothing at run time; a missing or unfamiliar action falls through to the
    // error branch below.
    const action = event.action as AuthRequestAction;
    const authSecret = text(event.auth_secret);
    this.announced.delete(authSecret);
    if (action === AuthRequestAction.Denied)
      return this.authRequestDenied$.next({ authSecret, reason: text(event.reason) });
    if (action === AuthRequestAction.Cancelled) return this.authRequestCanceled$.next({ authSecret });
    if (action !== AuthRequestAction.Accepted)
      return console.error('[ERROR] AuthSocketService.handleAuthRequestVerified unknown action', action);
    const encCommunicationKey = text(event.encCommunicationKey);
    const [clientKey, publicKey] = [text(event.client_key), text(event.publicKey)];
    this.authRequestVerified$.next({ action, authSecret, clientKey, publicKey, encCommunicationKey });
    // Not awaited: listeners hear of the approval before the key is unwrapped, and the private
    // keys follow on their own stream.
    if (encCommunicationKey) void this.unwrap(encCommunicationKey);
  }

  private async unwrap(wrapped: string): Promise<void> {
    // The event does not say which pair the key was wrapped for, so each is tried until one
    // succeeds. The loop runs over a copy, so pairs added or removed during the awaits do not
    // alter this round.
    for (const { privateKey } of [...this.tempKeypairs]) {
      try {
        const key = await importAES_Key(await decryptRSA_OAEP(privateKey, wrapped, DataEncoding.BASE64));
        const id = await getAESKeySignature(key);
        this.communicationKeys.set(id, key);
        return await this.tryToDecrypt(id);
      } catch {
        console.error(
          '[ERROR] AuthSocketService.handleAuthRequestVerified Keypair failed to decrypt the encCommunicationKey',
        );
      }
    }
  }

  private keepWaiting(message: KeySyncMessageObject): void {
    const waiting = this.encryptedDataFromDevice.get(message.enc_key_sig) ?? [];
    this.encryptedDataFromDevice.set(message.enc_key_sig, [...waiting, message]);
  }

  private async tryToDecrypt(keyId: string): Promise<void> {
    const key = this.communicationKeys.get(keyId);
    const waiting = this.encryptedDataFromDevice.get(keyId);
    if (!key || !waiting) return;
    // Taken out before the first await, so that a second call for the same id cannot deliver these
    // messages twice. Messages arriving meanwhile start a new list.
    this.encryptedDataFromDevice.delete(keyId);
    for (const message of waiting) {
      try {
        const { type, enc_key, signing_key } = await message.decrypt(key);
        // `decrypt` also lets the type `megolm-key` through; such a message is used up here
        // without being published.
        if (type === 'user-private-key')
          this.userPrivateKeyReceived$.next({ encKey: enc_key, signKey: signing_key });
      } catch (error) {
        const { cipher, data, iv } = message;
        // Only the length of the data is logged, not the ciphertext itself.
        console.error(
          `[ERROR] AuthSocketService.tryToDecrypt cipher: ${cipher}, data: ${data.length}, iv: ${iv}, enc_key_sig: ${keyId}`,
          error,
        );
        // Goes into a new list, not the one being looped over, so it is retried only when another
        // message or the key with this id arrives.
        this.keepWaiting(message);
      }
    }
  }
}

function readDevice({ device_id, ip_address }: Json): DeviceAddress {
  return { deviceId: text(device_id), ipAddress: text(ip_address) };
}

/**
 * The location may be missing altogether, hence the optional access; the coordinates can then be
 * null.
 */
function readKeyRequest({ device_id, ip_address, location }: Json): PrivateKeyRequest {
  return {
    deviceId: text(device_id),
    ip: text(ip_address),
    location: {
      latitude: float(location?.latitude),
      longitude: float(location?.longitude),
      city: text(location?.city),
      region: text(location?.region_name),
      country: text(location?.country_name),
    },
  };
}

/**
 * The counterpart of `emitKeySyncPayload`, with the same two wire names. A form that was not sent
 * stays undefined.
 */
function readKeyAnswer({ device_id, payload }: Json): CodeProtectedKey & { deviceId: string } {
  return {
    deviceId: text(device_id),
    encryptedPrivateKey: payload?.encrypted_private_key,
    encryptedPrivateKeyJWK: payload?.encrypted_private_key_jwk,
  };
}
