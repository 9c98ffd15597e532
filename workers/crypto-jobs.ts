/*
 * Does the key jobs of the crypto worker: makes RSA pairs, encrypts a private key as PEM and
 * unwraps a secret. A request passes from answerCryptoRequest to runJob, which picks the job by
 * its type, and the fields the job returns are joined with the type and identifier of the request.
 * Nothing here is kept between requests, so a slow job does not get in the way of the state of
 * another.
 */
import { DataEncoding } from '@base/crypto/enums';
import { generateDifferentRSAFormats } from '@base/crypto/key-formats';
import {
  encryptRSAPrivateKeyAsJWKWithPassphrase,
  encryptRSAPrivateKeyAsPem,
} from '@base/crypto/protected-keys';
import { decryptRSA_OAEP, generateRSA_KeyPair } from '@base/crypto/rsa';
import {
  CryptoWorkerMessageType,
  type CryptoWorkerReply,
  type CryptoWorkerRequest,
  type EncryptKeyAsPem,
  type GenerateKeyPairWorkerMessage,
  type UnwrapSecret,
} from './crypto-messages';

type Result = Omit<CryptoWorkerReply, 'type' | 'identifier'>;

/** Does what the page asks. Every request that names itself is answered, a failed one with its error. */
export async function answerCryptoRequest(
  request: CryptoWorkerRequest,
): Promise<CryptoWorkerReply | undefined> {
  // A null or undefined message becomes an empty object and ends at the next check instead of
  // throwing.
  const { type, identifier } = request ?? {};
  if (!type || !identifier) return undefined;
  if (type === CryptoWorkerMessageType.InitWorkerMessage) return { type };
  try {
    // Type and identifier come last, so a job's result cannot replace them. The await must stay
    // inside the try: it turns a rejected job into an error reply.
    return { ...(await runJob(request)), type, identifier };
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error), type, identifier };
  }
}

function runJob(request: CryptoWorkerRequest): Promise<Result> {
  switch (request.type) {
    case CryptoWorkerMessageType.GenerateKeyPairWorkerMessage:
      return generateKeyPairJob(request);
    case CryptoWorkerMessageType.EncryptKeyAsPem:
      return encryptKeyAsPemJob(request);
    case CryptoWorkerMessageType.UnwrapSecret:
      return unwrapSecretJob(request);
    default:
      // Thrown at once, not as a rejected promise, but the call stands inside the caller's try as
      // well.
      throw new Error(`[ENCRYPTION] The crypto worker has no job "${request.type}".`);
  }
}

async function generateKeyPairJob({ keyType, password }: GenerateKeyPairWorkerMessage): Promise<Result> {
  const pair = await generateRSA_KeyPair(keyType as string);
  if (!pair) throw new Error(`[ENCRYPTION] There are no keys for the purpose "${keyType}".`);
  const bundle = await generateDifferentRSAFormats(pair);
  // An empty password counts as none, and nothing encrypted is added to the bundle.
  if (password) {
    bundle.PEMs.privateEncrypted = await encryptRSAPrivateKeyAsPem(pair.privateKey, password);
    bundle.jwks.privateEncrypted = await encryptRSAPrivateKeyAsJWKWithPassphrase(
      pair.privateKey,
      password,
      DataEncoding.BASE64,
    );
  }
  return { bundle };
}

async function encryptKeyAsPemJob({ key, password }: EncryptKeyAsPem): Promise<Result> {
  return { key: await encryptRSAPrivateKeyAsPem(key, password) };
}

async function unwrapSecretJob({ key, wrapped }: UnwrapSecret): Promise<Result> {
  return { secret: await decryptRSA_OAEP(key, wrapped, DataEncoding.BASE64) };
}
