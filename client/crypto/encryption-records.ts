/** Somebody who gets a wrapped chat key. Texts are as the server sends them: a PEM and a JWK. */
export interface UserEncryptionInfo {
  id: number;
  publicKey: CryptoKey | string | null | undefined;
  publicSigningKey: CryptoKey | string | null | undefined;
  publicEncKeySignature: string | null | undefined;
  publicSigningKeyCASignature: string | null | undefined;
}

/** Seconds that a signature on a handed-out chat key holds. */
export const CHAT_KEY_LIFETIME = 30 * 86_400;

/** One member's copy of a chat key. */
export interface SignedChatKey {
  /** Base64; null when it could not be wrapped. */
  encrypted: string | null;
  /** Hex; null when the signed-in user has no signing key. */
  signature: string | null;
  /** The expiry that was signed, in unix seconds. */
  expiryTimestamp: number | null;
  /** Whether both signatures on the receiver's keys hold. */
  verified: boolean;
}

export enum KeySignatureStatusEnum {
  Valid = 'valid',
  Invalid = 'invalid',
  NoSignatureAttached = 'no-signature-attached',
}

export enum KeySignatureFailureReasons {
  SignatureInvalid = 'signature-invalid',
  UserKeySignatureInvalid = 'user-key-signature-invalid',
  Expired = 'expired',
  NoSignature = 'no-signature',
  InvalidChatSecret = 'invalid-chat-secret',
  InvalidSenderKey = 'invalid-sender-key',
  Unknown = 'uknown',
}

export interface KeySignatureCheck {
  status: KeySignatureStatusEnum;
  failureReason: KeySignatureFailureReasons | null;
}

export interface ChatKeySignatureResult {
  accessKeySignature: KeySignatureStatusEnum;
  failureReason: KeySignatureFailureReasons | null;
  keySenderVerified: boolean;
}

/** A message's content in the clear, or encrypted; what it does not hold is null. */
export interface MessageContent {
  text: string | null;
  latitude: string | null;
  longitude: string | null;
}

/** The steps of key generation as the progress list shows them; the first two are the caller's own. */
export enum KeyGenerationStep {
  CheckingEncPassword,
  ComparingEncPassword,
  GeneratingEncKey,
  GeneratingSignKey,
  EncryptingEncKey,
  EncryptingSigningKey,
  UplodingEncKey,
  UploadingSigningKey,
  GeneratingMEK,
}

export const KEY_GENERATION_STEP_TEXTS: Record<KeyGenerationStep, string> = {
  [KeyGenerationStep.CheckingEncPassword]: 'shared.components.keygeneration.checkingEncPassword',
  [KeyGenerationStep.ComparingEncPassword]: 'shared.components.keygeneration.comparingEncPassword',
  [KeyGenerationStep.GeneratingEncKey]: 'shared.components.keygeneration.generatingEncKey',
  [KeyGenerationStep.GeneratingSignKey]: 'shared.components.keygeneration.generatingSignKey',
  [KeyGenerationStep.EncryptingEncKey]: 'shared.components.keygeneration.encryptingEncKey',
  [KeyGenerationStep.EncryptingSigningKey]: 'shared.components.keygeneration.encryptingSigningKey',
  [KeyGenerationStep.UplodingEncKey]: 'shared.components.keygeneration.uplodingEncKey',
  [KeyGenerationStep.UploadingSigningKey]: 'shared.components.keygeneration.uploadingSigningKey',
  [KeyGenerationStep.GeneratingMEK]: 'shared.components.keygeneration.generatingMasterEncKey',
};

export interface KeyGenerationProgress {
  step: KeyGenerationStep;
  done: boolean;
}
