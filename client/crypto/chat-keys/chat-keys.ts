/*
 * Wraps a chat's key for one member and signs the copy, and in the other direction judges the
 * signature on a received copy and unwraps it. Signing and checking both rest on the same terms,
 * the identifier, the member ids and the expiry, so a signature holds only for the chat it was
 * made for. A check first opens the copy through `decryptSecret`, which keeps opened keys by their
 * wrapped text. Wrapping, checking and opening report a failure in their result instead of
 * throwing, so callers have to look at the result.
 */
import { inject } from '@angular/core';
import { type ChatKeyTerms, getChatKeySignedContent, sealChatKey } from '@base/crypto/chat-keys';
import type { Bytes, ByteSource } from '@base/crypto/constants';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { PromiseCache } from '@base/promise-cache';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { firstValueFrom } from 'rxjs';
import {
  type ChatKeySignatureResult,
  type KeySignatureCheck,
  KeySignatureFailureReasons as Reason,
  KeySignatureStatusEnum as Status,
  type SignedChatKey,
  type UserEncryptionInfo,
} from '../encryption-records';
import { KeyApiService } from '../key-api.service';
import type { OwnKeys } from '../own-keys/own-keys';
import { AsyncCryptoService } from '../worker/async-crypto.service';
import type { KeySender, KeyVouchers } from './key-vouchers';

/** A chat key for one member, and what binds its signature to the chat. */
export interface KeyToSign {
  /**
   * Its keys may be imported already or still be text; `readKey` takes both.
   */
  receiver: UserEncryptionInfo;
  accessKey: ByteSource;
  /**
   * Part of the signed terms. With a "$" in it the copy fails `checkAccessKeySignature`, however
   * well it was signed.
   */
  uniqueIdentifier: string | null;
  /** All members of a conversation. Null for a channel. */
  memberIds: readonly number[] | null;
  /** Seconds from now; null when the signature never expires. */
  expiry: number | null;
}

interface SignedKeyCopy extends ChatKeyTerms {
  /** Wrapped for the signed-in user, in base64. */
  key: string;
  /** Hex. */
  signature: string | null;
  sender: KeySender;
}

/**
 * Whole seconds, rounded down: 1700000000999 ms becomes 1700000000. Expiries are made and compared
 * in this unit.
 */
const now = () => Math.floor(Date.now() / 1000);
const invalid = (failureReason: Reason): KeySignatureCheck => ({ status: Status.Invalid, failureReason });

/** Hands out chat keys, a wrapped and signed copy for each member, and checks and opens the copies received. */
export class ChatKeys {
  /**
   * `inject` works only in an injection context, so a `ChatKeys` has to be constructed inside one.
   */
  private readonly api = inject(KeyApiService);
  private readonly session = inject(TolvarinService);
  private readonly worker = inject(AsyncCryptoService);

  /** By the text of the wrapped copy. Unwrapping is slow, and every message asks for its chat's. */
  private readonly accessKeyStore = new PromiseCache<string, Bytes>();

  constructor(
    private readonly keys: OwnKeys,
    private readonly vouchers: KeyVouchers,
  ) {}

  /**
   * Loads the keys, checks that the receiver's are vouched for, then seals. After an error
   * `encrypted` is null and `verified` false; the promise does not reject.
   */
  async encryptAndSignKey({
    receiver,
    accessKey,
    uniqueIdentifier,
    memberIds,
    expiry,
  }: KeyToSign): Promise<SignedChatKey> {
    try {
      const [publicKey, signingKey, serverKey, ownSigningKey] = await Promise.all([
        readKey(receiver.publicKey, SubtleCryptoWrapper.RSA_OAEP_publicKeyFromPem),
        readKey(receiver.publicSigningKey, SubtleCryptoWrapper.RSA_SSA_PublicKeyFromJWK),
        this.vouchers.getServerPublicKey(),
        this.keys.getPrivateSigningKey(),
      ]);
      const { id, publicEncKeySignature, publicSigningKeyCASignature } = receiver;
      // Two links of one chain: the server's key vouches for the receiver's signing key, and that
      // one for the encryption key. The first check alone would show that the two keys belong
      // together, but not whose they are.
      const checks = await Promise.all([
        this.vouchers.verifyUsersPublicKey({
          userId: id,
          signature: publicEncKeySignature,
          verifyingKey: signingKey,
          publicKey,
        }),
        this.vouchers.verifyUsersPublicKey({
          userId: id,
          signature: publicSigningKeyCASignature,
          verifyingKey: serverKey,
          publicKey: signingKey,
        }),
      ]);
      const verified = checks.every((valid) => valid);
      // A failed check does not stop the sealing. The caller learns of it from `verified`.
      if (!verified) {
        console.warn(
          `[WARN] EncryptionService.encryptAndSignKey encrypting chat secret to non-verified receiver`,
        );
      }
      if (!publicKey) throw new Error('The receiver has no public key.');

      // Turns a duration into a point in time: 3600 at second 1700000000 gives 1700003600. The
      // comparison is with null, so an expiry of 0 means "now" and not "never".
      const expiresAt = expiry === null ? null : now() + expiry;
      const copy = await sealChatKey(accessKey, publicKey, ownSigningKey, {
        uniqueIdentifier,
        memberIds,
        expiresAt,
      });
      if (!copy.signature) {
        console.info(
          `[INFO] EncryptionService.encryptAndSignKey chatsecret not signed because user has no signing key.This might happen if the migration was skipped by the user.`,
        );
      }
      // The expiry is a term of the signature, so without a signature there is none to report.
      return { ...copy, expiryTimestamp: copy.signature ? expiresAt : null, verified };
    } catch (error) {
      const failure = `EncryptionService.encryptAndSignKey An error occured while trying to encrypt the chat key for user :`;
      console.error(`[ERROR] ${failure}`, error);
      console.error(`user ${receiver?.id}, bytes of the chat key: ${accessKey?.byteLength}`);
      return { encrypted: null, signature: null, expiryTimestamp: null, verified: false };
    }
  }

  /** Checks the copy of a chat's key that the signed-in user holds. */
  async checkAccessKeySignatureForChat(chat: Chat | null | undefined): Promise<ChatKeySignatureResult> {
    // An unencrypted chat counts as Invalid here, while an encrypted one without a signature gets
    // NoSignatureAttached from `checkAccessKeySignature`.
    if (!chat?.encrypted) {
      return {
        accessKeySignature: Status.Invalid,
        failureReason: Reason.NoSignature,
        keySenderVerified: false,
      };
    }
    // Declared outside the `try` so that the `catch` can log whether a sender was found.
    let sender: KeySender | undefined;
    try {
      sender = await this.findKeySender(chat);
      // The signature covers all members, so the own id joins those in `chat.members`: with member
      // 12 and user 5 signed in, the list is [12, 5].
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
      // Whoever opens a chat signs its key anew: that the own key is known says nothing about anybody else.
      const isOwn = sender.id === this.session.userInfo?.id;
      // Independent of the signature's status: a valid signature may come from somebody this user
      // has not verified.
      const keySenderVerified = !isOwn && (await this.vouchers.isUserVerified(sender));
      return { accessKeySignature: status, failureReason, keySenderVerified };
    } catch (error) {
      console.error(
        `[ERROR] EncryptionService.checkAccessKeySignature An error occured during the validation of the chat key signature : `,
        error,
      );
      console.error(
        `lengths of key ${chat.key?.length} and signature ${chat.keySignature?.length}, sender known: ${!!sender?.id}`,
      );
      return { accessKeySignature: Status.Invalid, failureReason: Reason.Unknown, keySenderVerified: false };
    }
  }

  /**
   * The steps run in a fixed order and the first to fail gives the reason. Expiry comes last, so
   * Expired means that everything else about the copy held.
   */
  async checkAccessKeySignature(copy: SignedKeyCopy): Promise<KeySignatureCheck> {
    const { key, signature, sender, expiresAt } = copy;
    if (!signature) return { status: Status.NoSignatureAttached, failureReason: Reason.NoSignature };
    try {
      // Null and empty bytes both count as a failure, since a signature on a copy this user cannot
      // open is of no use.
      if (!(await this.decryptSecret(key))?.length) {
        console.warn('[WARN] checkKeySignature: Decrypted chat secret either empty of undefined');
        return invalid(Reason.InvalidChatSecret);
      }
      const signingKey = await readKey(sender.publicSigningKey, SubtleCryptoWrapper.RSA_SSA_PublicKeyFromJWK);
      if (!signingKey) {
        console.warn("[WARN] checkKeySignature: Imported sender's public key undefined/null : ");
        return invalid(Reason.InvalidSenderKey);
      }
      // Without the server's word for the signing key, a matching signature would only prove that
      // the sender's key, whoever it belongs to, made it.
      const isVouchedFor = await this.vouchers.verifyUsersPublicKey({
        userId: sender.id,
        signature: sender.publicSigningKeyCASignature,
        verifyingKey: await this.vouchers.getServerPublicKey(),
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
      // Built from the wrapped text and not from the opened key, so a signature belongs to one
      // copy. Wrapping the same key again needs a new signature.
      const signedText = getChatKeySignedContent(key, copy);
      if (!(await SubtleCryptoWrapper.verifyRSASSA(signingKey, signedText, signatureBytes)))
        return invalid(Reason.SignatureInvalid);
      // The second of the expiry itself still counts as valid: 1700003600 expires at 1700003601.
      // Null is tested first because `null < now()` would be true.
      if (expiresAt !== null && expiresAt < now()) return invalid(Reason.Expired);
      return { status: Status.Valid, failureReason: null };
    } catch (error) {
      console.error(
        `[ERROR] EncryptionService.checkAccessKeySignature An error occured while trying to check the signature of chat key : `,
        error,
      );
      console.error(`lengths: ${key?.length}, ${signature.length}, ${sender.publicSigningKey?.length}`);
      return invalid(Reason.Unknown);
    }
  }

  /** The chat key inside a wrapped copy, or null when this user cannot open it. */
  async decryptSecret(wrappedKey: string): Promise<Bytes | null> {
    try {
      // The `await` has to stay: if the promise were returned as it is, a rejection would pass by
      // the `catch` and reach the caller instead of null.
      return await this.accessKeyStore.get(wrappedKey, async () => {
        const privateKey = await this.keys.getPrivateEncKey();
        // Thrown rather than returned as null, so that the cache is not given a null as the key of
        // this copy.
        if (!privateKey) throw new Error('There is no private key on this device.');
        return this.worker.unwrapSecret(privateKey, wrappedKey);
      });
    } catch {
      console.error(`[ERROR] EncryptionService.decryptSecret couldnt decrypt chat secret`);
      return null;
    }
  }

  /**
   * Has the shape of a `receiver`, so the user can be handed a key like any member. The keys come
   * from `OwnKeys`, their signatures from the session; the id is 0 when nobody is signed in.
   * Unlike the methods above, it rejects when a key cannot be read.
   */
  async getCurrentUserEncryptionInfo(): Promise<UserEncryptionInfo> {
    const { userInfo } = this.session;
    const [publicKey, publicSigningKey] = await Promise.all([
      this.keys.getPublicEncKey(),
      this.keys.getPublicSigningKey(),
    ]);
    return {
      id: userInfo?.id ?? 0,
      publicKey,
      publicSigningKey,
      publicEncKeySignature: userInfo?.publicEncKeySignature,
      publicSigningKeyCASignature: userInfo?.publicSigningKeyCASignature,
    };
  }

  describe() {
    return { accessKeyStoreSize: this.accessKeyStore.size };
  }

  /** Looks for the sender's signing key in what is at hand, and asks the server last. */
  private async findKeySender(chat: Chat): Promise<KeySender> {
    const { userInfo } = this.session;
    // The first candidate that has a signing key wins, so a member listed without one does not
    // hide a later candidate that has it. The leading test of `keySenderId` keeps a missing sender
    // from matching a missing `userInfo`.
    const known = [
      chat.keySenderId && chat.keySenderId === userInfo?.id ? userInfo : null,
      chat.members.find(({ id }) => id === chat.keySenderId),
      chat.keySender,
    ].find((user) => user?.publicSigningKey);
    if (known) return known;

    if (chat.keySenderId) {
      const keys = await firstValueFrom(this.api.getPublicKeys([chat.keySenderId], 'signing'));
      // The error arrives as a value. Thrown, it ends as Unknown in
      // `checkAccessKeySignatureForChat`, apart from a sender who simply has no key.
      if (keys instanceof ApiError) throw keys;
      const [key] = keys;
      if (key?.publicKey) {
        const { userId: id, publicKey: publicSigningKey, publicKeyCASignature } = key;
        return { id, publicSigningKey, publicSigningKeyCASignature: publicKeyCASignature ?? null };
      }
      console.error(
        `[ERROR] EncryptionService.checkAccessKeySignature /security/get_public_keys no singing key for ${chat.keySenderId}`,
      );
    }
    // An empty sender instead of an error: the check then ends with InvalidSenderKey, unless an
    // earlier step has already failed.
    return { id: null, publicSigningKey: null, publicSigningKeyCASignature: null };
  }
}

/**
 * Passes an imported key through, imports a text, and turns undefined and the empty text into
 * null. `read` is called on its own, so it gets no class as `this`.
 */
async function readKey(
  key: CryptoKey | string | null | undefined,
  read: (text: string) => Promise<CryptoKey>,
): Promise<CryptoKey | null> {
  return typeof key === 'string' ? (key ? read(key) : null) : (key ?? null);
}
