import type { VerifiedKeyJson } from '@base/protocol/keys';
import { Injectable, inject } from '@angular/core';
import type { ByteSource } from '@base/crypto/constants';
import type { ChatTypeEnum } from '@core/models/chats/chat';
import { type Json, type Loose, integer, listOfValues, text, time } from '@core/models/reading';
import { ApiError } from '@core/request/api-error';
import type { VerifiedUserKey } from '@core/store/verified-users';
import { type Observable, concatMap, defer, firstValueFrom } from 'rxjs';
import { CHAT_KEY_LIFETIME, type UserEncryptionInfo } from './encryption-records';
import { EncryptionService } from './encryption.service';
import { KeyApiService, succeeded } from './key-api.service';
import { RefusedSignatureService } from './refused-signature.service';
import { UnsignedReceiversService } from './chat-keys/unsigned-receivers.service';

export interface MissingKeyCopy {
  userId: number;
  chatType: ChatTypeEnum;
  chatId: number;
  uniqueIdentifier: string;
  /** The public key that came with the request. */
  fallbackPublicKey: string;
  accessKey: ByteSource;
  /** The other members of a conversation. Null for a channel. */
  memberIds: readonly number[] | null;
}

/** The server's key API with those calls that sign or check something with the user's own keys. */
@Injectable({ providedIn: 'root' })
export class SecurityService extends KeyApiService {
  private readonly encryption = inject(EncryptionService);
  private readonly unsignedReceivers = inject(UnsignedReceiversService);
  private readonly refusedSignature = inject(RefusedSignatureService);

  /** Open questions by receiver: the keys of many chats may go to them at once. */
  private readonly questions = new Map<number, Promise<boolean>>();

  /**
   * Hands a chat's key to a member who lacks it; yields whether they have got it. The fallback key counts only for a
   * member without signing key, and only if the user agrees: anybody could have named it.
   */
  async setMissingKey(copy: MissingKeyCopy): Promise<boolean> {
    const { userId, chatType, chatId, uniqueIdentifier, fallbackPublicKey, accessKey, memberIds } = copy;
    const receiver = await this.findReceiver(userId, fallbackPublicKey);
    if (!receiver) return false;
    const ownId = this.session.userInfo?.id ?? 0;
    const { encrypted, signature, expiryTimestamp, verified } = await this.encryption.encryptAndSignKey({
      receiver,
      accessKey,
      uniqueIdentifier,
      memberIds: memberIds && [...memberIds, ownId],
      expiry: CHAT_KEY_LIFETIME,
    });
    if (!encrypted) return false;
    if (!verified && receiver.publicSigningKey) {
      console.error(
        `[ERROR] SecurityService.setMissingKey the keys of user ${userId} carry no valid signature`,
      );
      return false;
    }
    if (!verified && !(await this.confirm(userId))) return false;

    const fields = {
      user_id: userId,
      type: chatType,
      type_id: chatId,
      key: encrypted,
      signature,
      expiry: expiryTimestamp,
    };
    const result = await firstValueFrom(this.call('/security/set_missing_key', fields, succeeded));
    if (result instanceof ApiError) this.refusedSignature.explain(result);
    return result === true;
  }

  /** Whether it is the password of the user's account. The server keeps a hash, and the check is made here. */
  async isAccountPassword(password: string): Promise<boolean | ApiError> {
    const hash = await firstValueFrom(this.getPassword());
    return hash instanceof ApiError ? hash : EncryptionService.comparePassword(password, hash);
  }

  /** Vouches for a contact's signing key, by its base64 fingerprint. Null: it could not be signed. */
  storeVerifiedKey(keyFingerprint: string, userId: number): Observable<VerifiedUserKey | null | ApiError> {
    return defer(async () => {
      try {
        const signed = await this.encryption.signUsersPublicKey(userId, keyFingerprint);
        const { fingerprint: key_fingerprint, signatureHex: signature } = signed;
        const fields = { key_fingerprint, signature, user_id: userId };
        const read = () => ({
          userId,
          keyFingerprint,
          keyFingerprintSignature: signature,
          signatureMatch: true,
          time: new Date(),
        });
        const options = { emptyPayload: true };
        return await firstValueFrom(this.call('/security/store_verified_key', fields, read, options));
      } catch (error) {
        const failure = 'an error occured while signing verified key';
        console.error(`[ERROR] SecurityService.storeVerifiedKey ${failure}`, error);
        return null;
      }
    });
  }

  /** Only keys that the user's present signing key vouches for. */
  getVerifiedKeys(): Observable<VerifiedUserKey[] | ApiError> {
    const read = (payload: Json) => listOfValues<Loose<VerifiedKeyJson>>(payload?.fingerprints);
    return this.call('/security/get_verified_keys', {}, read, { emptyPayload: true }).pipe(
      concatMap(async (answer) => {
        if (answer instanceof ApiError) return answer;
        const complete = answer.filter(
          (entry) => entry.key_fingerprint && entry.key_signature && entry.user_id,
        );
        const signingKey = await this.encryption.getPublicSigningKey();
        const records = await Promise.all(complete.map((entry) => this.readVerifiedKey(entry, signingKey)));
        return records.filter(({ signatureMatch }) => signatureMatch);
      }),
    );
  }

  private async readVerifiedKey(
    entry: Loose<VerifiedKeyJson>,
    signingKey: CryptoKey | null,
  ): Promise<VerifiedUserKey> {
    const { key_fingerprint, key_signature } = entry;
    const userId = integer(entry.user_id) ?? 0;
    return {
      userId,
      keyFingerprint: text(key_fingerprint).trim(),
      keyFingerprintSignature: text(key_signature).trim(),
      signatureMatch: await this.encryption.verifyUsersPublicKeyFingerprint({
        userId,
        signature: key_signature,
        verifyingKey: signingKey,
        fingerprint: key_fingerprint,
      }),
      time: time(entry.time),
    };
  }

  /** Nobody, when the server could not be asked: a key of unknown origin must not take the place of a signed one. */
  private async findReceiver(userId: number, fallbackPublicKey: string): Promise<UserEncryptionInfo | null> {
    const keys = await firstValueFrom(this.getPublicKeys([userId], 'all'));
    if (keys instanceof ApiError) {
      console.error(`[ERROR] SecurityService.setMissingKey failed to look up the keys of user ${userId}`);
      return null;
    }
    const own = keys.filter((key) => key.userId === userId);
    const encryption = own.find(({ type, format }) => type === 'encryption' && format === 'pem');
    const signing = own.find(({ type }) => type === 'signing');
    return {
      id: userId,
      publicKey: encryption?.publicKey || fallbackPublicKey,
      publicEncKeySignature: encryption?.publicKeySignature,
      publicSigningKey: signing?.publicKey,
      publicSigningKeyCASignature: signing?.publicKeyCASignature,
    };
  }

  private confirm(userId: number): Promise<boolean> {
    const question =
      this.questions.get(userId) ??
      this.unsignedReceivers.confirm().finally(() => this.questions.delete(userId));
    this.questions.set(userId, question);
    return question;
  }
}
