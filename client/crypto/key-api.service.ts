import { Injectable } from '@angular/core';
import { type KeyPairEntry, type MasterKeyEntry, privateKeyField } from '@base/crypto/user-keys';
import { type Json, integer, listOfValues, text } from '@core/models/reading';
import { type KeyFormat, RSAKeyModel, type RSAKeyType } from '@core/models/keys/rsa-key';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService, json } from '@core/request/base-api.service';
import { type Observable, of } from 'rxjs';
import type {
  KeyBackupRecord,
  MissingKey,
  MissingKeys,
  PersonalAccessKey,
  UserPublicKey,
} from './key-records';

type KeyTypeName = `${RSAKeyType}`;
type KeyFormatName = `${KeyFormat}`;

/** Yields true for an answer that says so, and makes every other one an `ApiError`. */
export function succeeded(payload: Json): true {
  if (!payload?.success) throw new ApiError();
  return true;
}

/** The server's paths for the user's own keys and for chat and file keys. What needs a key to ask is in `SecurityService`. */
@Injectable({ providedIn: 'root' })
export class KeyApiService extends BaseApiService {
  /** The account password's bcrypt hash. */
  getPassword(): Observable<string | ApiError> {
    return this.call('/security/get_password', {}, ({ password }) => required<string>(password));
  }

  /** Null only when the server says that there is no such key. */
  getPrivateKey(type: KeyTypeName, format: KeyFormatName): Observable<RSAKeyModel | null | ApiError> {
    if (type === 'signing' && format === 'pem') {
      throw new Error('[ERROR] SecurtiyService.getPrivateKey Signing Key is only stored as JWK.');
    }
    const read = (payload: Json) => new RSAKeyModel().deserialize(payload?.keys);
    return this.call('/security/get_private_key', { format, type }, read, { emptyPayload: true });
  }

  storeKeyPair(entry: KeyPairEntry): Observable<true | ApiError> {
    const { publicKey, type, format, signature } = entry;
    const fields = {
      private_key: privateKeyField(entry),
      public_key: publicKey,
      type,
      format,
      signature,
    };
    return this.call('/security/store_key_pair', fields, () => true as const, { emptyPayload: true });
  }

  /** The server forgets all keys of the user. */
  resetEncryption(): Observable<true | ApiError> {
    return this.call('/security/reset_encryption', {}, () => true as const, { emptyPayload: true });
  }

  /** False when another device of the user is making keys. */
  lockKeyGeneration(): Observable<boolean | ApiError> {
    return this.call('/security/lock_key_generation', {}, ({ lock_created }) => !!lock_created);
  }

  getPublicKeys(
    userIds: readonly number[],
    type: KeyTypeName | 'all' = 'encryption',
  ): Observable<UserPublicKey[] | ApiError> {
    return this.call('/security/get_public_keys', { user_ids: json(userIds), type }, ({ public_keys }) =>
      listOfValues<Json>(public_keys)
        .map(readPublicKey)
        .filter((key) => type === 'all' || key.type === type),
    );
  }

  storeMasterEncryptionKey(ciphertext: string, signature: string): Observable<true | ApiError> {
    return this.call('/security/store_master_encryption_key', { ciphertext, signature }, succeeded);
  }

  getMasterEncryptionKey(): Observable<MasterKeyEntry | null | ApiError> {
    const read = (payload: Json): MasterKeyEntry | null => {
      const { ciphertext, signature } = payload?.master_encryption_key ?? {};
      return ciphertext ? { ciphertext, signature: text(signature) } : null;
    };
    return this.call('/security/get_master_encryption_key', {}, read, { emptyPayload: true });
  }

  storeSessionKeys(keys: readonly KeyBackupRecord[]): Observable<true | ApiError> {
    return this.call('/security/store_session_keys', { keys: json(keys) }, succeeded);
  }

  getSessionKeys(chatMxId: string, sessionIds: readonly string[]): Observable<KeyBackupRecord[] | ApiError> {
    if (!sessionIds.length) return of([]);
    const fields = { chat_mx_id: chatMxId, session_ids: json(sessionIds) };
    return this.call('/security/get_session_keys', fields, ({ session_keys }) =>
      required<Json[]>(session_keys).map(
        ({ chat_mx_id, session_id, first_message_index, ciphertext, iv, signature }) => ({
          chat_mx_id,
          session_id,
          first_message_index: integer(first_message_index) ?? 0,
          ciphertext,
          iv,
          signature,
        }),
      ),
    );
  }

  /** The chats whose key one member lacks, or every member who lacks one. */
  getMissingKeys(userId?: number): Observable<MissingKeys | ApiError> {
    return this.call('/security/get_missing_keys', { user_id: userId }, ({ content }) => ({
      channels: listOfValues<Json>(content?.channels).map(readMissingKey),
      conversations: listOfValues<Json>(content?.conversations).map(readMissingKey),
    }));
  }

  /** Replaces the user's own copies of chat keys; each map goes from chat id to copy. */
  setPersonalAccessKeys(
    channelKeys?: ReadonlyMap<number, PersonalAccessKey> | null,
    conversationKeys?: ReadonlyMap<number, PersonalAccessKey> | null,
  ): Observable<true | ApiError> {
    const members = (name: keyof PersonalAccessKey) => {
      const pick = (keys: typeof channelKeys) =>
        Object.fromEntries([...(keys ?? [])].map(([id, copy]) => [id, copy[name]]));
      return json({ channels: pick(channelKeys), conversations: pick(conversationKeys) });
    };
    const fields = { keys: members('key'), signatures: members('signature') };
    return this.call('/security/set_personal_access_keys', fields, succeeded);
  }

  /** Asks the members of one chat for its key again. */
  resetKey(channelId: number | null, conversationId: number | null): Observable<true | ApiError> {
    const fields = { channel_id: channelId, conversation_id: conversationId };
    return this.call('/security/reset_content_key', fields, () => true as const, { emptyPayload: true });
  }

  /** Key and IV are hex: the file's key, wrapped under the key of the chat that may read it. */
  setFileAccessKey(
    fileId: number,
    target: string,
    targetId: number,
    key: string,
    iv: string,
  ): Observable<true | ApiError> {
    const fields = { file_id: fileId, target, target_id: targetId, key, iv };
    return this.call('/security/set_file_access_key', fields, succeeded);
  }
}

function readPublicKey(sent: Json): UserPublicKey {
  const key: UserPublicKey = {
    userId: integer(sent.user_id) ?? 0,
    format: text(sent.format),
    type: sent.type,
    publicKey: text(sent.public_key),
  };
  return sent.type === 'signing'
    ? { ...key, publicKeyCASignature: text(sent.public_key_ca_signature) }
    : { ...key, publicKeySignature: text(sent.public_key_signature) };
}

function readMissingKey(sent: Json): MissingKey {
  return {
    id: integer(sent.id) ?? 0,
    unique_identifier: text(sent.unique_identifier),
    key: text(sent.key),
    foreign_user_id: integer(sent.foreign_user_id),
    foreign_public_key: text(sent.foreign_public_key),
  };
}
