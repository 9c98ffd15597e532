/*
 * Checks that a passphrase opens a key however its accented letters are composed, first with a
 * really sealed key, then with a stub.
 */
import { encryptRSAPrivateKeyAsJWKWithPassphrase, openSealedJWK } from './protected-keys';
import { DataEncoding } from './enums';
import { openInAnyForm } from './passphrase';

const typed = 'Đà Nẵng';
/**
 * NFC gives 7 characters here and NFD 10: à becomes two and ẵ three, while Đ does not decompose.
 */
const [one, two] = [typed.normalize('NFC'), typed.normalize('NFD')];

it('opens with a passphrase that another system wrote otherwise', async () => {
  const { privateKey } = await crypto.subtle.generateKey(
    { name: 'RSA-OAEP', modulusLength: 2048, publicExponent: new Uint8Array([1, 0, 1]), hash: 'SHA-1' },
    true,
    ['encrypt', 'decrypt'],
  );
  const sealed = await encryptRSAPrivateKeyAsJWKWithPassphrase(privateKey, two, DataEncoding.BASE64);
  expect((await openSealedJWK(sealed, one)).key.type).toBe('private');
  await expect(openSealedJWK(sealed, 'Da Nang')).rejects.toThrow();
});

it.each([one, two])('opens what was protected in one form before', async (stored) => {
  // Rejects each form but the stored one, because `openInAnyForm` goes on to the next form only
  // after a rejection.
  const open = (form: string) =>
    form === stored ? Promise.resolve('open') : Promise.reject(new Error('closed'));
  expect([await openInAnyForm(one, open), await openInAnyForm(two, open)]).toEqual(['open', 'open']);
});
