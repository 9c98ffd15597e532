import { DataEncoding } from '@base/crypto/enums';
import { deriveAES_Key, generateAES_Key } from '@base/crypto/aes';
import { arrayBufferTo, base64ToAb } from '@base/crypto/encodings';
import { type IndexedDBService, idbRequestToPromise } from '../databases/indexed-db.service';
import { IndexedDBConfigKey, IndexedDBDatabase, IndexedDBStore } from '../databases/indexed-db-schema';

const SALT = 'DEK_SALT';

/**
 * The browser's key for persisted values: a random one, kept in the object database, where no script can read its bytes.
 * Looking and storing are one transaction, so two windows that start together agree. A failed read fails: only a
 * record that is known to be absent may be replaced, or nothing that was stored before could be read again.
 */
export async function browserDataKey(databases: IndexedDBService): Promise<CryptoKey> {
  const fresh = await generateAES_Key();
  const key = IndexedDBConfigKey.BaseDB_ConfigData_DEK;
  return databases.callOnStore(IndexedDBDatabase.BaseDB, IndexedDBStore.BaseDB_ConfigData, async (store) => {
    const record = await idbRequestToPromise<{ DEK?: CryptoKey } | undefined>(store.get(key));
    if (record?.DEK) return record.DEK;
    console.log('[LS] Generating DEK...');
    await idbRequestToPromise(store.put({ key, DEK: fresh }));
    return fresh;
  });
}

/** The desktop's key: derived from the machine's identifier, which the shell keeps, and a salt that stays here. */
export async function desktopDataKey(machineId: string, local: Storage): Promise<CryptoKey> {
  if (!machineId) throw new Error('[ERROR] the shell has no machine id.');
  const stored = local.getItem(SALT);
  const { key, salt } = await deriveAES_Key(undefined, machineId, stored ? base64ToAb(stored) : null);
  if (!stored) local.setItem(SALT, arrayBufferTo(salt, DataEncoding.BASE64));
  return key;
}
