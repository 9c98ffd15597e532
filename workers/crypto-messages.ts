/*
 * Gives each request a class and all replies one shape. A request carries its type, by which the
 * worker chooses the job, and a random identifier, which the job's reply repeats, so that answers
 * can be matched in whatever order they come. Posting copies the fields but drops the class: the
 * worker can go by `type`, not by instanceof.
 */
import type { Bytes } from '@base/crypto/constants';
import type { KeyPairBundle } from '@base/crypto/key-formats';
import type { KeyPurpose } from '@base/crypto/enums';

/** What the page and the crypto worker tell each other. Key handles travel inside the messages as handles. */

export enum CryptoWorkerMessageType {
  WorkerMessage = 'WorkerMessage',
  InitWorkerMessage = 'InitWorkerMessage',
  GenerateKeyPairWorkerMessage = 'GenerateKeyPairWorkerMessage',
  EncryptKeyAsPem = 'EncryptKeyAsPem',
  UnwrapSecret = 'UnwrapSecret',
}

export class WorkerMessage {
  readonly type: CryptoWorkerMessageType = CryptoWorkerMessageType.WorkerMessage;
  /**
   * Browsers offer randomUUID in secure contexts only; elsewhere building a message throws.
   */
  readonly identifier: string = crypto.randomUUID();
}

export class InitWorkerMessage extends WorkerMessage {
  /**
   * Narrower than the field of the base class, which lets a switch over the requests tell them
   * apart.
   */
  override readonly type = CryptoWorkerMessageType.InitWorkerMessage;
}

export class GenerateKeyPairWorkerMessage extends WorkerMessage {
  override readonly type = CryptoWorkerMessageType.GenerateKeyPairWorkerMessage;

  constructor(
    readonly keyType: KeyPurpose,
    readonly password?: string,
  ) {
    super();
  }
}

export class EncryptKeyAsPem extends WorkerMessage {
  override readonly type = CryptoWorkerMessageType.EncryptKeyAsPem;

  constructor(
    readonly key: CryptoKey,
    readonly password: string,
  ) {
    super();
  }
}

export class UnwrapSecret extends WorkerMessage {
  override readonly type = CryptoWorkerMessageType.UnwrapSecret;

  constructor(
    readonly key: CryptoKey,
    /** Base64 */
    readonly wrapped: string,
  ) {
    super();
  }
}

export type CryptoWorkerRequest =
  InitWorkerMessage | GenerateKeyPairWorkerMessage | EncryptKeyAsPem | UnwrapSecret;

/** The answer to a request; a failed job answers with `error`. */
export interface CryptoWorkerReply {
  type: CryptoWorkerMessageType;
  /**
   * Missing in the reply to the set-up message.
   */
  identifier?: string;
  bundle?: KeyPairBundle;
  key?: string;
  secret?: Bytes;
  error?: string;
}
