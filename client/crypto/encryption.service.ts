/*
 * Wires the key classes over one shared OwnKeys and republishes their methods as fields, so
 * callers need this service alone. Its own work is start-up, reset, a bcrypt comparison and a log
 * snapshot. At start, init first lets KeyMaker end a pending upload, then reads the keys, makes up
 * for a missing master key and, behind a flag, starts device encryption. The outcome goes to
 * initialized$, which reset turns back to false.
 */
import { Injectable, inject } from '@angular/core';
import { type ComponentLog, LOG } from '@core/logging/log';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { BehaviorSubject } from 'rxjs';
import { ChatKeys } from './chat-keys/chat-keys';
import {
  decryptLocation,
  decryptMessage,
  decryptMessages,
  encryptMessage,
} from './chat-keys/content-encryption';
import { FileKeys, wrapFileKey } from './chat-keys/file-keys';
import { KeyVouchers } from './chat-keys/key-vouchers';
import { DeviceEncryption } from './device-encryption';
import { confirmExit, KeyMaker } from './own-keys/key-maker';
import type { ProgressStream } from './own-keys/key-progress';
import { MasterKey } from './own-keys/master-key';
import { OwnKeys } from './own-keys/own-keys';
import { SigningKeys } from './own-keys/signing-keys';

/**
 * The one door to the keys of the user, of chats and of files. Each part answers for its own, and is given here what it
 * builds on.
 */
@Injectable({ providedIn: 'root' })
export class EncryptionService {
  readonly megolmEncryptionService = inject(DeviceEncryption);
  private readonly developerTools = inject(DeveloperToolsService);

  /**
   * Field order matters from here down: initializers run from top to bottom, and each part
   * receives those built above it. KeyMaker also calls inject() in its own fields, so it has to be
   * constructed while Angular is creating this service, not later from a method.
   */
  private readonly keys = new OwnKeys();
  private readonly signingKeys = new SigningKeys(this.keys);
  private readonly masterKey = new MasterKey(this.keys);
  private readonly keyMaker = new KeyMaker(this.keys, this.signingKeys);
  private readonly vouchers = new KeyVouchers(this.keys);
  private readonly chatKeys = new ChatKeys(this.keys, this.vouchers);
  private readonly fileKeys = new FileKeys(this.chatKeys);

  readonly initialized$ = new BehaviorSubject(false);
  /** The key password typed at login, for the step that follows it. Never stored. */
  tempEncPass = '';

  /**
   * These are copied without bind, so a call runs with the service as `this`. They must therefore
   * be functions that carry their own context, as arrow fields do.
   */
  readonly getPrivateEncKey = this.keys.getPrivateEncKey;
  readonly getPublicEncKey = this.keys.getPublicEncKey;
  readonly getPrivateSigningKey = this.keys.getPrivateSigningKey;
  readonly getPublicSigningKey = this.keys.getPublicSigningKey;
  readonly getMasterEncKey = this.keys.getMasterEncKey;
  readonly setPrivateEncKey = this.keys.setPrivateEncKey;
  readonly setPublicEncKey = this.keys.setPublicEncKey;
  readonly setPrivateSigningKey = this.keys.setPrivateSigningKey;
  readonly setPublicSigningKey = this.keys.setPublicSigningKey;
  readonly setMasterEncKey = this.keys.setMasterEncKey;

  /**
   * From here on, class methods are bound to their owner; copied bare, they would look for their
   * state on this service.
   */
  readonly importPrivateSigningKey = this.signingKeys.importPrivateSigningKey.bind(this.signingKeys);
  readonly takePrivateKey = this.signingKeys.takePrivateKey.bind(this.signingKeys);

  readonly generateMEK = this.masterKey.generate.bind(this.masterKey);
  readonly loadOrGenerateMEK = this.masterKey.loadOrGenerate.bind(this.masterKey);

  readonly isReplaced = this.keyMaker.isReplaced.bind(this.keyMaker);
  readonly generateKeys = this.keyMaker.generateKeys.bind(this.keyMaker);
  readonly encryptPrivateEncKey = this.keyMaker.encryptPrivateEncKey.bind(this.keyMaker);

  readonly signUsersPublicKey = this.vouchers.signUsersPublicKey.bind(this.vouchers);
  readonly verifyUsersPublicKey = this.vouchers.verifyUsersPublicKey.bind(this.vouchers);
  readonly verifyUsersPublicKeyFingerprint = this.vouchers.verifyUsersPublicKeyFingerprint.bind(
    this.vouchers,
  );
  readonly isUserVerified = this.vouchers.isUserVerified.bind(this.vouchers);

  readonly encryptAndSignKey = this.chatKeys.encryptAndSignKey.bind(this.chatKeys);
  readonly checkAccessKeySignatureForChat = this.chatKeys.checkAccessKeySignatureForChat.bind(this.chatKeys);
  readonly checkAccessKeySignature = this.chatKeys.checkAccessKeySignature.bind(this.chatKeys);
  readonly decryptSecret = this.chatKeys.decryptSecret.bind(this.chatKeys);
  readonly getCurrentUserEncryptionInfo = this.chatKeys.getCurrentUserEncryptionInfo.bind(this.chatKeys);

  readonly decryptFileKey = this.fileKeys.decryptFileKey.bind(this.fileKeys);
  readonly getFileEncryptor = this.fileKeys.getFileEncryptor.bind(this.fileKeys);

  /**
   * Plain functions without state, so there is nothing to bind.
   */
  readonly encryptMessage = encryptMessage;
  readonly decryptMessage = decryptMessage;
  readonly decryptMessages = decryptMessages;
  readonly decryptLocation = decryptLocation;
  static readonly encryptFileKeyWithAccessKey = wrapFileKey;
  static readonly confirmExit = confirmExit;

  /** Whether a password is the one behind a bcrypt hash. */
  static async comparePassword(password: string, hash: string): Promise<boolean> {
    // False means a mismatch or a failure, including a failed load of bcryptjs, which is imported
    // only when needed. The `await` before compare keeps its rejection inside this try.
    try {
      const { compare } = await import('bcryptjs');
      return await compare(password, hash);
    } catch (error) {
      const failure = 'an error occured while running bcrypt compare';
      console.error(`[ERROR] EncryptionService.comparePassword ${failure}`, error);
      return false;
    }
  }

  get initialized(): boolean {
    return this.initialized$.value;
  }
  /**
   * Emits on every assignment, even of an unchanged value, so subscribers can hear the same state
   * twice.
   */
  set initialized(initialized: boolean) {
    this.initialized$.next(initialized);
  }

  /** Loads the keys of this device. False: there are none, and the user has to make or import them. */
  async init(): Promise<boolean> {
    // Has to precede the reads below, because finishing an upload may put new keys in place of the
    // ones stored here. It handles its own errors and so does not stop the start.
    await this.keyMaker.finishUpload();
    const keys: Record<'private key' | 'signing key' | 'master key', CryptoKey | null> = {
      'private key': null,
      'signing key': null,
      'master key': null,
    };
    // The reads run in turn, and the first failure skips the rest. If the signing key throws, the
    // private key stays set while the signing and master keys stay null.
    try {
      keys['private key'] = await this.getPrivateEncKey();
      keys['signing key'] = await this.getPrivateSigningKey();
      keys['master key'] = await this.getMasterEncKey();
      await this.vouchers.getServerPublicKey();
    } catch {
      // what did not load counts as absent
    }
    // The private encryption key alone decides. A user without a signing key still counts as
    // initialized, which leaves room for createSigningKeyForExistingUser.
    this.initialized = !!keys['private key'];
    // A master key is loaded or made only for a user who has a private key, and is read again only
    // if that succeeded.
    if (this.initialized && !keys['master key'] && (await this.loadOrGenerateMEK()))
      keys['master key'] = await this.getMasterEncKey();
    // Comes after the master key step because device encryption is handed that key.
    if (this.developerTools.isFlagEnabled(DeveloperFlags.Megolm)) await this.initDeviceEncryption();

    // Only the presence of each key is logged, as in "master key: true".
    const presence = Object.entries(keys).map(([name, key]) => `${name}: ${!!key}`);
    const { libraryLoaded, ready } = this.megolmEncryptionService;
    const lines = [...presence, `olm library loaded: ${libraryLoaded}`, `olm account ready: ${ready}`].join(
      '\n',
    );
    console.info(
      `[INFO] EncryptionService.init encryption service initialized : ${this.initialized}\n${lines}`,
    );
    return this.initialized;
  }

  /** For users from before there were signing keys. */
  createSigningKeyForExistingUser(password: string, progress: ProgressStream): Promise<true | Error> {
    // KeyMaker runs this init only after the new keys are uploaded and adopted.
    return this.keyMaker.createSigningKeyForExistingUser(password, progress, () => this.init());
  }

  /** Forgets the keys in memory; those in storage stay until the session ends. */
  reset(): void {
    // Subscribers hear false synchronously, before the keys are dropped.
    console.info('[INFO] EncryptionService.reset resetting encryption');
    this.initialized = false;
    this.keys.dropReady();
  }

  @LOG('EncryptionService')
  async getLog(): Promise<ComponentLog> {
    return {
      initialized: this.initialized,
      ...this.chatKeys.describe(),
      ...this.vouchers.describe(),
      ...this.keys.describe(),
    };
  }

  private async initDeviceEncryption(): Promise<void> {
    // All three keys are awaited first, so a failing read means that device encryption is not
    // started.
    await this.megolmEncryptionService.init(
      await this.getPrivateSigningKey(),
      await this.getPublicSigningKey(),
      await this.getMasterEncKey(),
    );
  }
}
