/*
 * Supplies key sets from a JSON file instead of generating RSA pairs on each run. The file holds
 * private keys only; readyKeys derives the public ones from them and assembles sets of the same
 * shape as newly made ones. Started as a script, the module generates a pair for encryption and
 * one for signing for everybody in the demo who has keys, and replaces the file.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { KeyPurpose } from '../../client/base/crypto/enums';
import {
  generateDifferentRSAFormats,
  RSA_OAEP_PrivateKeyFromJWK,
  RSA_OAEP_publicKeyFromPrivateKey,
  RSA_SSA_PrivateKeyFromJWK,
  RSA_SSA_publicKeyFromPrivateKey,
} from '../../client/base/crypto/key-formats';
import { generateRSA_KeyPair } from '../../client/base/crypto/rsa';
import {
  assembleKeySet,
  makeMasterKey,
  protectPrivateKey,
  type ProtectedPrivateKey,
  userKeyFingerprint,
  type UserKeySet,
} from '../../client/base/crypto/user-keys';
import { KEY_PASSWORD, type KeySource } from './key-sets';
import { people } from './people';

// Making a dozen key sets takes seconds, which a test has not got. These lie in the repository, where
// everybody can read them: they are for tests only and open nothing but invented chats.

const FILE = new URL('./test-keys.json', import.meta.url);

/**
 * The protected key is the encryption key locked with KEY_PASSWORD and tied to the fingerprint of
 * the signing key. The three therefore belong together, and a new password calls for a new file.
 */
interface ReadyKeys {
  encryption: JsonWebKey;
  signing: JsonWebKey;
  protectedKey: ProtectedPrivateKey;
}

/**
 * Read on each call, not on import, so the script can run while the file does not exist yet.
 */
const readKeys = () => (JSON.parse(readFileSync(FILE, 'utf8')) as { keys: Record<string, ReadyKeys> }).keys;

/** The private keys of a person in the quick demo. */
export function privateTestKeys(email: string): Pick<ReadyKeys, 'encryption' | 'signing'> {
  // The address is compared as it stands, so it must be in lower case. The @ at the end keeps one
  // last name from matching a longer one that begins the same way.
  const person = people.find(({ first, last }) => email.startsWith(`${first}.${last}@`.toLowerCase()));
  if (!person?.keys) throw new Error(`${email} has no keys in the demo`);
  return readKeys()[person.name];
}

/**
 * The name selects the keys and the id the user they are made out to, so several users can share
 * one person's keys. A name that the file lacks rejects the whole call.
 */
export const readyKeys: KeySource = (owners) => {
  const keys = readKeys();
  return Promise.all(owners.map(({ id, name }) => rebuild(id, keys[name])));
};

async function rebuild(
  userId: number,
  { encryption, signing, protectedKey }: ReadyKeys,
): Promise<UserKeySet> {
  const [privateKey, signingKey] = await Promise.all([
    RSA_OAEP_PrivateKeyFromJWK(encryption),
    RSA_SSA_PrivateKeyFromJWK(signing),
  ]);
  // The public key has to be there before the next step, since both the key formats and the master
  // key are made from it. The master key is made anew each time and is not in the file.
  const publicKey = await RSA_OAEP_publicKeyFromPrivateKey(privateKey);
  const [encryptionForms, signingForms, master] = await Promise.all([
    generateDifferentRSAFormats({ publicKey, privateKey }),
    RSA_SSA_publicKeyFromPrivateKey(signingKey).then((verifyingKey) =>
      generateDifferentRSAFormats({ publicKey: verifyingKey, privateKey: signingKey }),
    ),
    makeMasterKey(publicKey, signingKey),
  ]);
  return assembleKeySet(userId, encryptionForms, protectedKey, signingForms, master);
}

/** Makes the file anew; needed when somebody in the demo gets keys for the first time. */
async function writeFile(): Promise<void> {
  const keys = await Promise.all(
    people
      .filter((person) => person.keys)
      .map(async ({ name }): Promise<[string, ReadyKeys]> => {
        // Both pairs are new for every person, so a run also replaces the keys of those who
        // already had some.
        const [encryption, signing] = await Promise.all([
          generateRSA_KeyPair(KeyPurpose.Encryption),
          generateRSA_KeyPair(KeyPurpose.Signing),
        ]);
        // Needed before the encryption key can be protected, as the fingerprint goes into that
        // step.
        const signingFingerprint = await userKeyFingerprint(signing.publicKey);
        const [protectedKey, encryptionJwk, signingJwk] = await Promise.all([
          protectPrivateKey(encryption.privateKey, KEY_PASSWORD, signingFingerprint),
          crypto.subtle.exportKey('jwk', encryption.privateKey),
          crypto.subtle.exportKey('jwk', signing.privateKey),
        ]);
        return [name, { encryption: encryptionJwk, signing: signingJwk, protectedKey }];
      }),
  );
  const note = 'For tests only: everybody can read these keys.';
  writeFileSync(FILE, JSON.stringify({ note, keys: Object.fromEntries(keys) }, null, 2) + '\n');
}

// True only when the module is started directly; an import leaves the file alone.
if (process.argv[1] === fileURLToPath(import.meta.url)) await writeFile();
