import { Chat } from '../models/chats/chat';
import { Company } from '../models/company/company';
import { EncryptedLocalStorage } from './encrypted-local-storage';
import { StorageKey } from './storage-keys';

const readChat = (record: object) => new Chat().deserialize({ members: [], ...record });
const readCompany = (...features: string[]) => new Company().deserialize({ id: 3, features });

beforeEach(() => EncryptedLocalStorage.CACHE.clear());

it.each([
  ['conversation', { id: 5, encrypted: true, key: 'own copy' }, { encrypted: true, key: '' }],
  ['channel', { id: 5, type: 'closed', encrypted: true, key: 'own copy' }, { encrypted: true, key: '' }],
  [
    'channel between devices',
    { id: 5, type: 'encrypted', crypto_properties: {} },
    { encrypted: true, channelType: 'encrypted' },
  ],
])('a %s stays encrypted, whatever the server says later', async (_, record, expected) => {
  const later = { ...record, encrypted: false, crypto_properties: null, key: null };
  if ('type' in later) later.type = 'closed';
  expect(readChat(later).encrypted).toBe(false);
  readChat(record);
  expect(readChat(later)).toMatchObject(expected);
  expect(readChat({ ...later, id: 6 }).encrypted).toBe(false);

  // The next start reads it from the web store.
  const write = vi.spyOn(EncryptedLocalStorage, 'setLSVAr');
  readChat({ ...record, id: 7 });
  await vi.waitFor(() => expect(write).toHaveBeenCalledOnce());
  expect(write.mock.calls[0][0]).toBe(StorageKey.SeenEncryption);
});

it('a chat without a key is encrypted only for as long as the server says so', () => {
  expect(readChat({ id: 5, type: 'public', encrypted: true }).encrypted).toBe(true);
  expect(readChat({ id: 5, type: 'public', encrypted: false }).encrypted).toBe(false);
});

it('a key stays with the chat that it came with first', () => {
  const key = 'wrapped for the signed-in user';
  const channel = { id: 5, type: 'closed', encrypted: true };
  expect(readChat({ id: 5, encrypted: true, key }).key).toBe(key);
  for (const copy of [key, ` ${key}`]) expect(readChat({ ...channel, key: copy }).key).toBe('');
  expect(readChat({ ...channel, key: 'another copy of its own' }).key).toBe('another copy of its own');
  expect(readChat({ id: 5, encrypted: true, key }).key).toBe(key);

  // An older copy comes with the identifier that its signature names.
  const unique_identifier = 'of the conversation';
  expect(readChat({ id: 5, encrypted: true, key, unique_identifier }).key).toBe(key);
  expect(readChat({ ...channel, key: 'an older copy', unique_identifier }).key).toBe('');
  expect(readChat({ id: 5, encrypted: true, key: 'a new copy', unique_identifier }).key).toBe('a new copy');
});

it('this device goes on encrypting files, and still shows administrators what the organisation has chosen', () => {
  expect(readCompany('marketplace').encryptsFiles).toBe(false);
  readCompany('files-e2e');
  expect(readCompany('marketplace')).toMatchObject({ encryptsFiles: true, features: ['marketplace'] });
});
