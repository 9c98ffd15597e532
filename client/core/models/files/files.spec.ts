/*
 * Tests how files are built from storage records and from encrypted messages, and how the storage
 * quota counts and formats sizes. The factory is the real one with only its session replaced, and
 * the attachments carry a freshly generated key, so key import runs for real. Quota tests feed
 * files straight into the model.
 */
import { AesMode } from '@base/crypto/enums';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { TestBed } from '@angular/core/testing';
import { TolvarinService } from '../../session/tolvarin.service';
import { CloudFile } from './cloud-file';
import { FileFactoryService } from './file-factory.service';
import { FileChangeAction, FileSizeUnit, StorageQuota } from './storage-quota';

/**
 * The session is reduced to the base address, which is what the download addresses asserted below
 * start with.
 */
const factory = () => {
  TestBed.configureTestingModule({
    providers: [{ provide: TolvarinService, useValue: { baseUrl: 'https://api.test' } }],
  });
  return TestBed.inject(FileFactoryService);
};

describe('building files', () => {
  // Each row lists only the fields it is about. The two rows with size 30 show which size wins:
  // 29.5 * 1024 bytes give 29.5 kilobytes despite the rounded 30, and without a byte count the 30
  // is used. The "holiday" row checks that a character reversing the reading direction is dropped,
  // so that the name shows its real ending.
  it.each([
    [
      { id: 4, ext: 'JPG' },
      { ext: 'jpg', fileType: 'image', hasPreview: true, encryptionMethod: 'none' },
    ],
    [
      { id: 4, ext: 'docx', encrypted: 1 },
      { fileType: 'file', hasPreview: false, encryptionMethod: 'aes-256-cbc' },
    ],
    [{ id: 4, name: 'holiday\u202Egpj.exe' }, { name: 'holidaygpj.exe' }],
    [{ id: 4, size: 30, size_byte: 29.5 * 1024 }, { kilobytes: 29.5 }],
    [{ id: 4, size: 30 }, { kilobytes: 30 }],
    [{ id: 4, encrypted: 1, mxc_uri: 'mxc://a/b' }, { encryptionMethod: 'aes-256-ctr' }],
  ])('from the record %j', (record, file) => {
    const built = factory().create(record);
    expect(built).toMatchObject({ ...file, downloadUrl: 'https://api.test/file/download?id=4' });
  });

  // Gives valid content for a message. `values` is spread last and replaces whole entries, so
  // passing `file` or `info` drops everything the default one held.
  const attachment = async (values: object = {}) => {
    // A real key is needed, because the factory imports it and would otherwise return null.
    const key = await SubtleCryptoWrapper.exportKeyAsJWK(
      await SubtleCryptoWrapper.generateAES_Key(true, undefined, AesMode.CTR),
    );
    const file = {
      v: 'v2',
      url: 'mxc://a/b&user=1',
      iv: 'AAECAwQFBgcAAAAAAAAAAA',
      hashes: { sha256: 'hash' },
      key,
    };
    return {
      msgtype: 'm.image',
      body: 'a.PNG',
      file,
      info: { w: 4, h: 3, size: 9, mimetype: 'image/png' },
      ...values,
    };
  };

  it('from an encrypted message, with its thumbnail', async () => {
    // The thumbnail has its own address but the same structure as the main file, since it goes
    // through the same checks.
    const thumbnail_file = { ...(await attachment()).file, url: 'mxc://a/small' };
    const content = await attachment({ info: { w: 4, thumbnail_file, thumbnail_info: { w: 1 } } });
    const file = await factory().createFileFromMxMsg(content);
    expect(file).toMatchObject({
      name: 'a.PNG',
      ext: 'png',
      fileType: 'image',
      width: 4,
      sha256: 'hash',
      hasPreview: true,
    });
    // The 22 characters of unpadded base64 hold 16 bytes, the length of an AES counter block.
    expect(file?.iv).toHaveLength(16);
    expect(file?.decryptedKey?.algorithm).toMatchObject({ name: 'AES-CTR', length: 256 });
    // The width of 1 comes from `thumbnail_info`; a 4 here would mean that the outer measures had
    // leaked in.
    expect(file?.previewFile).toMatchObject({ width: 1, mxcUri: 'mxc://a/small' });
    // A sender must not add parameters to the address.
    expect(file?.downloadUrl).toBe('https://api.test/file/download?id=mxc%3A%2F%2Fa%2Fb%26user%3D1');
  });

  // Each row breaks one condition. The last has an address but no `file`, so it passes the first
  // check, and reading the version then throws; that is why its reason comes from the error log.
  it.each([
    [{ file: undefined }, 'doesn\'t have a "file" value'],
    [{ msgtype: 'm.text' }, 'msgtype of "m.text"'],
    [{ filename: 'b.png' }, 'both defined but not equal'],
    [{ file: { v: 'v1' } }, 'file version "v1"'],
    [{ file: undefined, url: 'mxc://a/b' }, 'failed to create file'],
  ])('not from a message with %j', async (values, reason) => {
    // Refusals go to `warn` and exceptions to `error`, so both are collected in one list.
    const logged: string[] = [];
    const log = (text: string) => void logged.push(text);
    vi.spyOn(console, 'warn').mockImplementation(log);
    vi.spyOn(console, 'error').mockImplementation(log);
    expect(await factory().createFileFromMxMsg(await attachment(values))).toBeNull();
    expect(logged.join()).toContain(reason);
    vi.restoreAllMocks();
  });
});

describe('storage quota', () => {
  it('chooses units', () => {
    const quota = new StorageQuota();
    // The values sit on the borders: 1023 is still bytes and 1024 already KB, just as 1048575 is
    // KB and 1048576 is MB.
    const units = [1023, 1024, 1048575, 1048576, 1024 ** 4].map((bytes) => quota.getCorrespondingUnit(bytes));
    expect(units).toEqual(['B', 'KB', 'KB', 'MB', 'TB']);
    // The input counts kilobytes, so 1536 is 1.5 MB and 1 is 1024 bytes. In GB, 1000 is less than
    // a thousandth and comes out as 0.
    expect(quota.formatValue(1536, FileSizeUnit.MB)).toBe(1.5);
    expect(quota.formatValue(1, FileSizeUnit.B)).toBe(1024);
    expect(quota.formatValue(1000, FileSizeUnit.GB)).toBe(0);
  });

  it('counts files that come and go, and the space left', () => {
    const part = (kb: number) => ({ kb, unit: 'kb', value: kb });
    const sent = { absolute: part(1000), used: part(500), personal_used: part(100), free: part(500) };
    const quota = new StorageQuota().deserialize(sent);
    // 102,400 bytes are 100 kilobytes, the step by which the numbers below change.
    const file = (folder_type: string) => new CloudFile().deserialize({ size_byte: 102_400, folder_type });
    // A channel's file adds to the total, 500 + 100 = 600 of 1000 or 60 percent, but leaves the
    // personal share at 100.
    quota.update(file('channel'), FileChangeAction.Created);
    expect(quota).toMatchObject({ usedSize: 600, usedPercent: 60, personalUsedSize: 100, freeSize: 400 });
    // A personal file counts in both sums, so deleting it takes 100 from the total and from the
    // personal share.
    quota.update(file('personal'), FileChangeAction.Deleted);
    expect(quota).toMatchObject({
      usedSize: 500,
      personalUsedSize: 0,
      personalUsedPercent: 0,
      freeSize: 500,
    });
  });
});
