/*
 * Wraps and signs chat keys for members, checks the copies that others have signed, and opens
 * messages, positions and file keys with them. Trust runs in a chain: the server's key vouches for
 * a user's signing key, and that key signs the user's encryption key and the chat keys the user
 * hands out. Whether the user has compared a sender's key in person is looked up separately. The
 * checks and the message and file methods log a failure and return null, false or an invalid
 * status, so callers must look at the result; `signUsersPublicKey` and `decryptLocation` throw.
 */
import { inject } from '@angular/core';
import type { AesKeySource } from '@base/crypto/aes';
import {
  type ChatKeyTerms,
  decryptChatText,
  getChatKeySignedContent,
  sealChatKey,
} from '@base/crypto/chat-keys';
import type { Bytes, ByteSource } from '@base/crypto/constants';
import { DataEncoding } from '@base/crypto/enums';
import { AesCbcFileEncryptor, AesCtrFileEncryptor, type FileEncryptor } from '@base/crypto/file-encryptors';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { signUserKey, userKeyFingerprint, verifyUserKey } from '@base/crypto/user-keys';
import { PromiseCache } from '@base/promise-cache';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { type CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import { ApiError } from '@core/request/api-error';
import { selectVerifiedUsers } from '@core/store/verified-users';
import { Store } from '@ngrx/store';
import { firstValueFrom } from 'rxjs';
import { decryptContent, type EncryptableMessage, encryptContent, wrapFileKey } from './content-encryption';
import {
  type ChatKeySignatureResult,
  type KeySignatureCheck,
  KeySignatureFailureReasons as Reason,
  KeySignatureStatusEnum as Status,
  type MessageContent,
  type SignedChatKey,
  type UserEncryptionInfo,
} from '../encryption-records';
import { KeyApiService } from '../key-api.service';
import { OwnKeys } from '../own-keys';
import { AsyncCryptoService } from '../worker/async-crypto.service';

/** A chat key for one member, and what binds its signature to the chat. */
export interface KeyToSign {
  receiver: UserEncryptionInfo;
  accessKey: ByteSource;
  /**
   * Must not contain `$`, or `checkAccessKeySignature` refuses the signed copy.
   */
  uniqueIdentifier: string | null;
  /** All members of a conversation. Null for a channel. */
  memberIds: readonly number[] | null;
  /** Seconds from now; null when the signature never expires. */
  expiry: number | null;
}

interface KeySender {
  id: number | null;
  /**
   * A JWK as JSON text.
   */
  publicSigningKey: string | null;
  publicSigningKeyCASignature: string | null;
}

interface SignedKeyCopy extends ChatKeyTerms {
  /** Wrapped for the signed-in user, in base64. */
  key: string;
  /** Hex. */
  signature: string | null;
  sender: KeySender;
}

/**
 * The claim that `verifyingKey` has signed a public key of this user. The id takes part in the
 * check, so the signature has to fit both the key and its owner.
 */
interface KeyVoucher {
  userId: number | null;
  /** Hex. */
  signature: string | null | undefined;
  verifyingKey: CryptoKey | null;
}

const LOG = 'EncryptionService';
/**
 * Whole seconds, the unit of all expiry times here: 1700000000999 ms gives 1700000000.
 */
const now = () => Math.floor(Date.now() / 1000);
const invalid = (failureReason: Reason): KeySignatureCheck => ({ status: Status.Invalid, failureReason });

/** Chat keys, the signatures that vouch for them, and what is encrypted under them. */
export abstract class ChatEncryption extends OwnKeys {
  protected readonly api = inject(KeyApiService);
  protected readonly worker = inject(AsyncCryptoService);
  private readonly verifiedUsers = inject(Store).selectSignal(selectVerifiedUsers);

  /** Unwrapped chat keys by the text of the wrapped copy. Unwrapping is slow, and every message asks for its chat's. */
  protected readonly accessKeyStore = new PromiseCache<string, Bytes>();
  /**
   * Imported server keys by their PEM text, so a session with another PEM gets its own key and not
   * the earlier one.
   */
  private readonly serverKeys = new PromiseCache<string, CryptoKey>();

  static encryptFileKeyWithAccessKey = wrapFileKey;

  /**
   * Seals the chat key for one receiver and reports in `verified` whether the receiver's keys are
   * vouched for. A copy is made either way, so the caller has to read that flag. A failure gives a
   * result with `encrypted` null, not an exception.
   */
  async encryptAndSignKey({
    receiver,
    accessKey,
    uniqueIdentifier,
    memberIds,
    expiry,
  }: KeyToSign): Promise<SignedChatKey> {
    try {
      // An absent key comes back as null and is dealt with below, while text that cannot be
      // imported rejects and ends in the catch.
      const [publicKey, signingKey, serverKey, ownSigningKey] = await Promise.all([
        readKey(receiver.publicKey, SubtleCryptoWrapper.RSA_OAEP_publicKeyFromPem),
        readKey(receiver.publicSigningKey, SubtleCryptoWrapper.RSA_SSA_PublicKeyFromJWK),
        this.getServerPublicKey(),
        this.getPrivateSigningKey(),
      ]);
      const { id, publicEncKeySignature, publicSigningKeyCASignature } = receiver;
      // Two links are needed. The receiver's signing key must have signed the encryption key, and
      // the server must have signed the signing key; the first alone would show that the two keys
      // belong together, but not whose they are.
      const checks = await Promise.all([
        this.verifyUsersPublicKey({
          userId: id,
          signature: publicEncKeySignature,
          verifyingKey: signingKey,
          publicKey,
        }),
        this.verifyUsersPublicKey({
          userId: id,
          signature: publicSigningKeyCASignature,
          verifyingKey: serverKey,
          publicKey: signingKey,
        }),
      ]);
      const verified = checks.every((valid) => valid);
      if (!verified) {
        console.warn(`[WARN] ${LOG}.encryptAndSignKey encrypting chat secret to non-verified receiver`);
      }
      // Comes after the checks because they answer false for a missing key and do not throw. This
      // error turns into the empty result in the catch.
      if (!publicKey) throw new Error('The receiver has no public key.');

      // `expiry` is a duration, but what gets signed is a point in time: 3600 at second 1700000000
      // gives 1700003600. An expiry of 0 is not null and lapses with the next second.
      const expiresAt = expiry === null ? null : now() + expiry;
      const copy = await sealChatKey(accessKey, publicKey, ownSigningKey, {
        uniqueIdentifier,
        memberIds,
        expiresAt,
      });
      if (!copy.signature) {
        console.info(
          `[INFO] ${LOG}.encryptAndSignKey chatsecret not signed because user has no signing key.This might happen if the migration was skipped by the user.`,
        );
      }
      // The expiry belongs to the signature, so an unsigned copy reports none.
      return { ...copy, expiryTimestamp: copy.signature ? expiresAt : null, verified };
    } catch (error) {
      const failure = `${LOG}.encryptAndSignKey An error occured while trying to encrypt the chat key for user :`;
      console.error(`[ERROR] ${failure}`, error);
      console.error(`user ${receiver?.id}, bytes of the chat key: ${accessKey?.byteLength}`);
      return { encrypted: null, signature: null, expiryTimestamp: null, verified: false };
    }
  }

  /** Checks the copy of a chat's key that the signed-in user holds. */
  async checkAccessKeySignatureForChat(chat: Chat | null | undefined): Promise<ChatKeySignatureResult> {
    // A missing or unencrypted chat is `Invalid`, whereas an encrypted chat without a signature
    // gets `NoSignatureAttached` from `checkAccessKeySignature`. Both give the reason
    // `NoSignature`, so only the status tells them apart.
    if (!chat?.encrypted) {
      return {
        accessKeySignature: Status.Invalid,
        failureReason: Reason.NoSignature,
        keySenderVerified: false,
      };
    }
    // Declared outside the try so that the catch can log whether a sender was found.
    let sender: KeySender | undefined;
    try {
      sender = await this.findKeySender(chat);
      // These must be the terms under which the copy was signed: no list for a channel,
      // everybody's id for a conversation. The signed-in user's id is added to those of
      // `chat.members`, so members 4 and 9 with the own id 2 give [4, 9, 2].
      const memberIds =
        chat.type === ChatTypeEnum.Channel
          ? null
          : [...chat.members.map(({ id }) => id), this.session.userInfo?.id ?? 0];
      const { status, failureReason } = await this.checkAccessKeySignature({
        key: chat.key,
        signature: chat.keySignature,
        sender,
        uniqueIdentifier: chat.uniqueIdentifier,
        memberIds,
        expiresAt: chat.keyExpiryTimestamp,
      });
      // Has no influence on the status: a signature can be valid although the user has never
      // compared the sender's key.
      const keySenderVerified = await this.isUserVerified(sender);
      return { accessKeySignature: status, failureReason, keySenderVerified };
    } catch (error) {
      console.error(
        `[ERROR] ${LOG}.checkAccessKeySignature An error occured during the validation of the chat key signature : `,
        error,
      );
      console.error(
        `lengths of key ${chat.key?.length} and signature ${chat.keySignature?.length}, sender known: ${!!sender?.id}`,
      );
      return { accessKeySignature: Status.Invalid, failureReason: Reason.Unknown, keySenderVerified: false };
    }
  }

  /**
   * Runs its tests in a fixed order and reports the first that fails: a signature is there, the
   * key opens, the sender's signing key can be read, the server vouches for it, the signature
   * fits, the time has not run out. `Expired` therefore means that the rest was in order.
   */
  async checkAccessKeySignature(copy: SignedKeyCopy): Promise<KeySignatureCheck> {
    const { key, signature, sender, expiresAt } = copy;
    if (!signature) return { status: Status.NoSignatureAttached, failureReason: Reason.NoSignature };
    try {
      // The signature is checked over the wrapped text, so it cannot show that the copy opens for
      // this user; this does. `decryptSecret` answers null on failure, which counts like an empty
      // key.
      if (!(await this.decryptSecret(key))?.length) {
        console.warn('[WARN] checkKeySignature: Decrypted chat secret either empty of undefined');
        return invalid(Reason.InvalidChatSecret);
      }
      const signingKey = await readKey(sender.publicSigningKey, SubtleCryptoWrapper.RSA_SSA_PublicKeyFromJWK);
      if (!signingKey) {
        console.warn("[WARN] checkKeySignature: Imported sender's public key undefined/null : ");
        return invalid(Reason.InvalidSenderKey);
      }
      // Without this link anybody could sign a chat key with a key pair of their own and name
      // another user as the sender.
      const isVouchedFor = await this.verifyUsersPublicKey({
        userId: sender.id,
        signature: sender.publicSigningKeyCASignature,
        verifyingKey: await this.getServerPublicKey(),
        publicKey: signingKey,
      });
      if (!isVouchedFor) {
        console.warn(
          '[WARN] checkKeySignature: Inviter signing key has no valid inviterPublicSigningKeyCASignature',
        );
        return invalid(Reason.UserKeySignatureInvalid);
      }
      const signatureBytes = SubtleCryptoWrapper.hexStr2Arr(signature);
      // "$" joins the parts of the signed text, so an identifier with one could stand for the members of another chat.
      if (copy.uniqueIdentifier?.includes('$')) return invalid(Reason.SignatureInvalid);
      // `key` is still the wrapped text here, so the signature belongs to this one member's copy
      // and not to the chat key in general.
      const signedText = getChatKeySignedContent(key, copy);
      if (!(await SubtleCryptoWrapper.verifyRSASSA(signingKey, signedText, signatureBytes)))
        return invalid(Reason.SignatureInvalid);
      // A copy whose expiry equals the current second still passes; null never expires.
      if (expiresAt !== null && expiresAt < now()) return invalid(Reason.Expired);
      return { status: Status.Valid, failureReason: null };
    } catch (error) {
      console.error(
        `[ERROR] ${LOG}.checkAccessKeySignature An error occured while trying to check the signature of chat key : `,
        error,
      );
      console.error(`lengths: ${key?.length}, ${signature.length}, ${sender.publicSigningKey?.length}`);
      return invalid(Reason.Unknown);
    }
  }

  /** The chat key inside a wrapped copy, or null when this user cannot open it. */
  async decryptSecret(wrappedKey: string): Promise<Bytes | null> {
    try {
      return await this.accessKeyStore.get(wrappedKey, async () => {
        // Fetched inside the callback, so that a copy already in the cache opens without asking
        // for the private key.
        const privateKey = await this.getPrivateEncKey();
        if (!privateKey) throw new Error('There is no private key on this device.');
        return this.worker.unwrapSecret(privateKey, wrappedKey);
      });
    } catch {
      console.error(`[ERROR] ${LOG}.decryptSecret couldnt decrypt chat secret`);
      return null;
    }
  }

  async getCurrentUserEncryptionInfo(): Promise<UserEncryptionInfo> {
    const { userInfo } = this.session;
    const [publicKey, publicSigningKey] = await Promise.all([
      this.getPublicEncKey(),
      this.getPublicSigningKey(),
    ]);
    // The keys go out as `CryptoKey` objects, not as text. `readKey` passes such objects through
    // unchanged, which lets `verifyUsersPublicKey` recognise the device's own keys by identity.
    return {
      id: userInfo?.id ?? 0,
      publicKey,
      publicSigningKey,
      publicEncKeySignature: userInfo?.publicEncKeySignature,
      publicSigningKeyCASignature: userInfo?.publicSigningKeyCASignature,
    };
  }

  /** Vouches for somebody's public key, given as it is or by its base64 fingerprint. */
  async signUsersPublicKey(
    userId: number,
    key: CryptoKey | string | null,
  ): Promise<{ userId: number; fingerprint: string; signatureHex: string }> {
    // An id of 0, which stands in for a missing user in `getCurrentUserEncryptionInfo`, is refused
    // too.
    if (!userId || !key) {
      throw new Error(`[ERROR] ${LOG}.signUsersPublicKey no user key provided userId:${userId}`);
    }
    const signingKey = await this.getPrivateSigningKey();
    if (!signingKey) throw new Error(`[ERROR] ${LOG}.signUsersPublicKey there is no private signing key`);
    // A string is not parsed: the text of a PEM or JWK would be signed as if it were a
    // fingerprint.
    const fingerprint = typeof key === 'string' ? key : await userKeyFingerprint(key);
    return { userId, fingerprint, signatureHex: await signUserKey(userId, fingerprint, signingKey) };
  }

  /**
   * Answers false for missing parts and for errors as well as for a wrong signature; only the log
   * tells these apart.
   */
  async verifyUsersPublicKey(voucher: KeyVoucher & { publicKey: CryptoKey | null }): Promise<boolean> {
    const { userId, signature, verifyingKey, publicKey } = voucher;
    try {
      const isOwn = userId === this.session.userInfo?.id;
      // The user's own key may come without a signature, because the identity test below can
      // settle it. The verifying key is required even then.
      if (!userId || (!signature && !isOwn) || !verifyingKey || !publicKey) {
        const given = [userId, signature?.length, !!verifyingKey, !!publicKey].join();
        console.error(`[ERROR] ${LOG}.verifyUsersPublicKey missing parameters ${given}`);
        return false;
      }
      // The very key that this device holds as the user's own needs nobody to vouch for it.
      if (isOwn) {
        const own = await Promise.all([this.getPublicEncKey(), this.getPublicSigningKey()]);
        // Compares objects, not contents. A second import of the same key is a different object
        // and goes on to the signature check, which fails without a signature.
        if (own.includes(publicKey)) return true;
      }
      const fingerprint = await userKeyFingerprint(publicKey);
      return await this.verifyUsersPublicKeyFingerprint({ userId, signature, verifyingKey, fingerprint });
    } catch (error) {
      const failure = "An error occured while verifying signature of user's public key";
      console.error(`[ERROR] ${LOG}.verifyUsersPublicKey ${failure}`, error);
      return false;
    }
  }

  /**
   * The entry point for callers that have only a fingerprint. It makes no exception for the user's
   * own keys, so a signature is required here.
   */
  async verifyUsersPublicKeyFingerprint(
    voucher: KeyVoucher & { fingerprint: string | null },
  ): Promise<boolean> {
    const { userId, signature, verifyingKey, fingerprint } = voucher;
    if (!userId || !signature || !verifyingKey || !fingerprint) {
      console.error(`[ERROR] ${LOG}.verifyUsersPublicKeyFingerprint missing parameters`);
      return false;
    }
    try {
      return await verifyUserKey(userId, fingerprint, signature, verifyingKey);
    } catch (error) {
      const failure = "An error occured while verifying signature of user's public key";
      console.error(`[ERROR] ${LOG}.verifyUsersPublicKeyFingerprint ${failure}`, error);
      return false;
    }
  }

  /** Whether the signed-in user has compared this very signing key with its owner. */
  async isUserVerified(
    user: Pick<KeySender, 'id' | 'publicSigningKey'> | null | undefined,
  ): Promise<boolean> {
    try {
      if (!user?.publicSigningKey) return false;
      // A contact with a new key has a record for each key that was compared.
      const records = this.verifiedUsers().filter(
        ({ userId, signatureMatch }) => userId === user.id && signatureMatch,
      );
      if (!records.length) return false;
      // Parsed first, because the fingerprint is taken of the key and not of its JSON text.
      const fingerprint = await userKeyFingerprint(JSON.parse(user.publicSigningKey) as JsonWebKey);
      // One match is enough, but it must be for the present key: a contact with a new signing key
      // is unverified until that key has been compared too. White space around the stored
      // fingerprint is ignored.
      return records.some(({ keyFingerprint }) => keyFingerprint.trim() === fingerprint);
    } catch (error) {
      console.error(`[ERROR] ${LOG}.isUserVerified failed to check user verification status`, error);
      return false;
    }
  }

  /**
   * Null means that nothing was encrypted, because the chat key or the message's `iv` is missing
   * or the encryption failed; the plain message is not handed back in its place.
   */
  async encryptMessage(
    message: EncryptableMessage,
    accessKey: AesKeySource | null,
    encryptLocation = false,
  ): Promise<MessageContent | null> {
    if (!accessKey || !message.iv) return null;
    try {
      return await encryptContent(message, accessKey, encryptLocation);
    } catch (error) {
      console.error(`[ERROR] ${LOG}.encryptMessage failed to encrypt message:`, error);
      return null;
    }
  }

  async decryptMessage(
    message: EncryptableMessage,
    accessKey: AesKeySource | null,
  ): Promise<MessageContent | null> {
    // The result has one entry for each message, so `[0]` exists even without a key and is then
    // null.
    return (await this.decryptMessages([message], accessKey))[0];
  }

  /** Many messages of one chat at once, in their order; null stands for one that does not open. */
  async decryptMessages(
    messages: readonly EncryptableMessage[],
    accessKey: AesKeySource | null,
  ): Promise<(MessageContent | null)[]> {
    // Keeps the result as long as the input when nothing can be opened: three messages without a
    // key give three nulls.
    const none = messages.map(() => null);
    if (!accessKey) return none;
    try {
      // Raw bytes are imported once for the whole list and not again for each message. A
      // `CryptoKey` is recognised by its `algorithm` property.
      const key = 'algorithm' in accessKey ? accessKey : await SubtleCryptoWrapper.importAES_Key(accessKey);
      // `Promise.all` keeps the order. `decryptContent` has to answer null by itself for a message
      // that does not open, since one rejection here makes the whole batch null.
      return await Promise.all(messages.map((message) => decryptContent(message, key)));
    } catch (error) {
      console.error(`[ERROR] ${LOG}.decryptMessage failed to decrypt AES secret : `, error);
      return none;
    }
  }

  /** Fails when a coordinate does not open, so that no ciphertext passes for a position. */
  async decryptLocation(
    longitude: string,
    latitude: string,
    iv: string,
    accessKey: AesKeySource,
  ): Promise<{ latitude: string; longitude: string }> {
    const open = async (name: string, value: string) => {
      try {
        return await decryptChatText(value, accessKey, iv);
      } catch (error) {
        console.error(`[ERROR] ${LOG}.decryptLocation failed to decrypt ${name}: `, error);
        throw error;
      }
    };
    // One after the other: when the longitude fails, the latitude is not tried.
    return { longitude: await open('longitude', longitude), latitude: await open('latitude', latitude) };
  }

  /** Opens the key of a file for this chat, or for any chat that the user can read, and keeps it with the file. */
  async decryptFileKey(file: CloudFile | null | undefined, chat?: Chat | null): Promise<boolean> {
    if (!file) {
      console.warn(`[WARN] ${LOG}.decryptFileKey called with a ${file} file parameter.`);
      return false;
    }
    // The opened key stays with the file, so it serves later calls whichever chat they name.
    if (file.decryptedKey) return true;
    try {
      const keys = file.keys ?? [];
      // With an open chat key, the record must belong to that chat. Its type has to fit as well
      // when the record names one, since a channel and a conversation can both have id 7. Without
      // a chat key, the first record with a wrapped `chatKey` is taken, and that key is unwrapped
      // first.
      const record = chat?.accessKey
        ? keys.find(
            ({ chatId, folderType }) => chatId === chat.id && (!folderType || `${folderType}` === chat.type),
          )
        : keys.find(({ chatKey }) => chatKey);
      const accessKey = chat?.accessKey ?? (record && (await this.decryptSecret(record.chatKey)));
      if (!record || !accessKey) return false;
      const iv = SubtleCryptoWrapper.hexStr2Arr(record.iv);
      // The second layer: the chat key opens the file's own key, which is stored in hex like its
      // iv.
      const raw = await SubtleCryptoWrapper.decryptDataAES_CBC(accessKey, record.key, iv, DataEncoding.HEX);
      file.decryptedKey = await SubtleCryptoWrapper.importAES_Key(raw);
      return true;
    } catch {
      const details = `file ${file.id}, key set: ${!!file.decryptedKey}, records: ${file.keys?.length}`;
      console.error(`[ERROR] ${LOG}.decryptFileKey failed to decrypt file key ${details}`);
      return false;
    }
  }

  /** What decrypts a download; null for a plain file and for one whose key does not open. */
  async getFileEncryptor(file: CloudFile, chat?: Chat | null): Promise<FileEncryptor | null> {
    try {
      if (file.encryptionMethod === FileEncryptionMethod.Old) {
        // Only a true result ensures that `decryptedKey` is set, which the `!` relies on.
        return (await this.decryptFileKey(file, chat))
          ? new AesCbcFileEncryptor(file.decryptedKey!, file.iv)
          : null;
      }
      return file.encryptionMethod === FileEncryptionMethod.Megolm
        ? new AesCtrFileEncryptor(file.decryptedKey!, file.iv)
        : null;
    } catch (error) {
      const failure = `failed to create file encryptor for file ${file?.id}, see error below`;
      console.error(`[ERROR] ${LOG}.getFileEncryptor ${failure}`, error);
      return null;
    }
  }

  /** The server's key, which vouches for the signing keys of all users. */
  protected async getServerPublicKey(): Promise<CryptoKey | null> {
    const pem = this.session.serverPublicKey;
    // Null while the session has no server key; a check that needs it as the verifying key then
    // fails.
    return pem ? this.serverKeys.get(pem, () => SubtleCryptoWrapper.RSA_SSA_PublicKeyFromPem(pem)) : null;
  }

  /**
   * Only looks whether the cache has an entry; asking does not start an import.
   */
  protected get isServerKeyReady(): boolean {
    return this.serverKeys.size > 0;
  }

  protected get verifiedUsersSize(): number {
    return this.verifiedUsers().length;
  }

  /** Looks for the sender's signing key in what is at hand, and asks the server last. */
  private async findKeySender(chat: Chat): Promise<KeySender> {
    const { userInfo } = this.session;
    // The first candidate that has a signing key wins, so a member listed without one does not
    // hide `chat.keySender`. The test of `keySenderId` in front keeps two missing ids from passing
    // as equal.
    const known = [
      chat.keySenderId && chat.keySenderId === userInfo?.id ? userInfo : null,
      chat.members.find(({ id }) => id === chat.keySenderId),
      chat.keySender,
    ].find((user) => user?.publicSigningKey);
    if (known) return known;

    if (chat.keySenderId) {
      const keys = await firstValueFrom(this.api.getPublicKeys([chat.keySenderId], 'signing'));
      // The request hands over a failure as a value. Thrown here, it becomes `Reason.Unknown` in
      // `checkAccessKeySignatureForChat`, so a failed request is not mistaken for a sender without
      // a key.
      if (keys instanceof ApiError) throw keys;
      const [key] = keys;
      if (key?.publicKey) {
        const { userId: id, publicKey: publicSigningKey, publicKeyCASignature } = key;
        return { id, publicSigningKey, publicSigningKeyCASignature: publicKeyCASignature ?? null };
      }
      console.error(
        `[ERROR] ${LOG}.checkAccessKeySignature /security/get_public_keys no singing key for ${chat.keySenderId}`,
      );
    }
    // A sender without a signing key makes `checkAccessKeySignature` answer `InvalidSenderKey`,
    // provided the copy is signed and opens.
    return { id: null, publicSigningKey: null, publicSigningKeyCASignature: null };
  }
}

/**
 * Imports text and passes a `CryptoKey` through as the same object. Empty text counts as no key
 * and gives null, like null and undefined; text that cannot be read rejects, which the callers
 * catch.
 */
async function readKey(
  key: CryptoKey | string | null | undefined,
  read: (text: string) => Promise<CryptoKey>,
): Promise<CryptoKey | null> {
  return typeof key === 'string' ? (key ? read(key) : null) : (key ?? null);
}
