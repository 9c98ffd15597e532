/*
 * Runs the real key services as one user's device in a test, talking to a KeyServer in memory
 * while worker, session, store and dialogs are small objects. What the services keep goes through
 * KEY_STORAGE into a DeviceStorage, so passing the same storage to a second start plays a reload.
 * Separate injectors let several devices live side by side in one test. The server must have been
 * started first, since the session reads its public key while the device is being set up.
 */
import { HttpClient } from '@angular/common/http';
import { EnvironmentInjector, type Provider, createEnvironmentInjector, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { DataEncoding, type KeyPurpose } from '@base/crypto/enums';
import { generateDifferentRSAFormats } from '@base/crypto/key-formats';
import { encryptRSAPrivateKeyAsPem } from '@base/crypto/protected-keys';
import { decryptRSA_OAEP } from '@base/crypto/rsa';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { LoggerService } from '@core/logging/logger.service';
import { AnswerSignatureService } from '@core/request/answer-signature.service';
import { DeveloperToolsService } from '@core/services/developer-tools.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import type { VerifiedUserKey } from '@core/store/verified-users';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { AsyncCryptoService } from '../worker/async-crypto.service';
import { EncryptionService } from '../encryption.service';
import { KeyApiService } from '../key-api.service';
import { KEY_STORAGE } from '../own-keys/own-keys';
import { RefusedSignatureService } from '../refused-signature.service';
import { SecurityService } from '../security.service';
import { SigningKeyQuestion } from '../own-keys/signing-key-question';
import { UnsignedReceiversService } from '../chat-keys/unsigned-receivers.service';
import type { KeyServer } from './key-server';

/** What survives a reload of the page. */
export class DeviceStorage {
  readonly CACHE = new Map<string, any>();
  setLSVAr = async (key: string, value: unknown) => {
    // The clone cuts the tie to the caller's object: changing that object later does not reach the
    // storage. Something that cannot be cloned, such as a function, makes the promise reject.
    // Null, undefined, 0 and '' skip the clone and are stored as they are.
    this.CACHE.set(key, value && structuredClone(value));
    return true;
  };
  /**
   * Setting an entry in one storage leaves the other alone afterwards, but both hold the same
   * values, so an object changed in place shows in both.
   */
  copy(): DeviceStorage {
    const copy = new DeviceStorage();
    for (const [key, value] of this.CACHE) copy.CACHE.set(key, value);
    return copy;
  }
  /**
   * A stored null or undefined counts as missing and is replaced; false, 0 or '' stays. Unlike
   * setLSVAr this stores the value itself, without a clone.
   */
  setDefault = (key: string, value: unknown) => void (this.CACHE.get(key) ?? this.CACHE.set(key, value));
}

/** Real keys of half the usual length: making them takes a tenth of the time. */
const worker: Pick<AsyncCryptoService, 'generateKeyPair' | 'encryptKeyAsPem' | 'unwrapSecret'> = {
  async generateKeyPair(purpose: KeyPurpose) {
    const isSigning = purpose === 'signing';
    const algorithm = {
      name: isSigning ? 'RSASSA-PKCS1-v1_5' : 'RSA-OAEP',
      hash: isSigning ? 'SHA-256' : 'SHA-1',
      modulusLength: 2048,
      publicExponent: new Uint8Array([1, 0, 1]),
    };
    // WebCrypto refuses usages that do not suit the algorithm, such as 'sign' for RSA-OAEP, so the
    // purpose has to pick both.
    const usages: KeyUsage[] = isSigning ? ['sign', 'verify'] : ['encrypt', 'decrypt'];
    // The pair is made extractable because it is written out in several formats next, and
    // WebCrypto does not export a private key that is not extractable.
    return generateDifferentRSAFormats(
      (await crypto.subtle.generateKey(algorithm, true, usages)) as CryptoKeyPair,
    );
  },
  encryptKeyAsPem: encryptRSAPrivateKeyAsPem,
  unwrapSecret: (key, wrapped) => decryptRSA_OAEP(key, wrapped, DataEncoding.BASE64),
};

/** One device of a user, from the start of the page: called again with the same storage it is a reload. */
export function startDevice(
  server: KeyServer,
  userId: number,
  storage = new DeviceStorage(),
  more: Provider[] = [],
) {
  // The store hands out this signal whatever selector it is asked for, so a test sets the verified
  // keys here without dispatching an action.
  const verified = signal<VerifiedUserKey[]>([]);
  // The session holds this same object and the caller gets it back, so a test can change the
  // settings while the device runs.
  const userInfo = { id: userId, settings: { encryption: true } } as Record<string, any>;
  const session = {
    userInfo,
    encryptionEnabled: true,
    baseUrl: 'https://host.test',
    clientSecret: 'secret',
    deviceId: 'device',
    serverPublicKey: server.publicKeyPem,
  };
  // Services provided in root would otherwise come from the TestBed injector, shared by the
  // devices; listed here they are made anew for this one. The last provider for a token wins, so
  // `more` can replace those above it. Unless replaced, the question about a signing key is
  // answered with yes and the one about unsigned receivers with no, which makes setMissingKey
  // yield false for them. The dialog service has no methods: a test that gets as far as a notice
  // must bring its own.
  const injector = createEnvironmentInjector(
    [
      EncryptionService,
      SecurityService,
      RefusedSignatureService,
      KeyApiService,
      { provide: KEY_STORAGE, useValue: storage },
      { provide: TolvarinService, useValue: session },
      { provide: HttpClient, useValue: server.transportOf(userId) },
      { provide: AnswerSignatureService, useValue: { validateSignature: async () => true } },
      { provide: AsyncCryptoService, useValue: worker },
      { provide: DeveloperToolsService, useValue: { isFlagEnabled: () => false } },
      { provide: Store, useValue: { selectSignal: () => verified } },
      { provide: SigningKeyQuestion, useValue: { confirm: async () => true } },
      { provide: UnsignedReceiversService, useValue: { confirm: async () => false } },
      { provide: TranslateService, useValue: { instant: (key: string) => key } },
      { provide: GlobalDialogMessageService, useValue: {} },
      { provide: LoggerService, useValue: { ephemeral: () => undefined } },
      { provide: Router, useValue: {} },
      ...more,
    ],
    TestBed.inject(EnvironmentInjector),
  );
  // The injector keeps one instance per class, so `security` works with the same EncryptionService
  // that is returned beside it.
  return {
    encryption: injector.get(EncryptionService),
    security: injector.get(SecurityService),
    injector,
    storage,
    verified,
    userInfo,
  };
}
