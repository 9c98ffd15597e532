import { EncryptedLocalStorage, type PersistedValues } from './encrypted-local-storage';
import type { StorageKey } from './storage-keys';

/**
 * Makes a field survive restarts: `@persistedField(StorageKey.X) accessor x = initialValue;`. All fields with one key
 * share one value. Only the declared initial value yields to a stored one; every assignment is stored.
 */
export const persistedFieldIn =
  (storage: PersistedValues) =>
  <T>(key: StorageKey<T>) =>
  <This, Value extends T | null | undefined>(
    _target: ClassAccessorDecoratorTarget<This, Value>,
    _context: ClassAccessorDecoratorContext<This, Value>,
  ): ClassAccessorDecoratorResult<This, T | Value> => ({
    get: () => storage.CACHE.get(key) as T | Value,
    set: (value) => void storage.setLSVAr(key, value),
    init: (value) => {
      if (value !== undefined) storage.setDefault(key, value);
      return value;
    },
  });

export const persistedField = persistedFieldIn(EncryptedLocalStorage);
