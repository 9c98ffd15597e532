/*
 * Encrypts files on their way into the storage, under one of two schemes that share a base. The
 * base hooks into the plain upload: each slice passes through the upload's cipher before it is
 * sent, the context request gains the scheme's own fields, and the stored file is given the key
 * and IV that open it. Both schemes are built by an async factory, because key and thumbnail must
 * be ready before the constructor runs. The cipher moves on with each chunk, so slices must reach
 * it in order, and a restart from the first chunk must reset it.
 */
import { encryptTextAES_CBC, generateAES_Key, importAES_Key } from '@base/crypto/aes';
import type { ByteSource } from '@base/crypto/constants';
import { ab2HexString } from '@base/crypto/encodings';
import { AesMode, DataEncoding } from '@base/crypto/enums';
import { type CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import type { FormFields } from '@core/request/form';
import { EncryptionService } from '@crypto/encryption.service';
import { firstValueFrom } from 'rxjs';
import { FileCipher } from '../cipher/file-cipher';
import { ResumableFileUpload, type Uploader, type UploadTarget } from './resumable-file-upload';
import { getThumbnail, type Thumbnail } from './thumbnail';

const BLOCK = 16;

abstract class EncryptedFileUpload extends ResumableFileUpload {
  protected constructor(
    uploader: Uploader,
    file: File,
    target: UploadTarget,
    protected readonly encryptor: FileCipher,
    /** What this kind adds to the upload context. */
    private readonly fields: FormFields,
  ) {
    super(uploader, file, target);
  }

  protected override getCreateUploadCtxParams(): FormFields {
    return { ...super.getCreateUploadCtxParams(), encrypted: true, ...this.fields };
  }

  protected override encode(slice: Blob, isLast: boolean): Promise<Blob> {
    return this.encryptor.encryptChunk(slice, isLast);
  }

  protected override async uploadFinished(file: CloudFile): Promise<CloudFile> {
    file.decryptedKey = this.encryptor.key;
    // Read from the cipher and not from the fields, since a Megolm upload sends an empty IV there.
    file.iv = this.encryptor.iv ?? null;
    return file;
  }

  protected override dropChunks(): void {
    super.dropChunks();
    // The next slice will be the file's first again. Without the reset it would be encrypted as a
    // continuation of the dropped chunks.
    this.encryptor.reset();
  }
}

const dimensionsOf = (thumbnail: Thumbnail | null) => ({
  width: thumbnail?.width,
  height: thumbnail?.height,
});

/** AES-CBC under a key of the file's own, which travels wrapped under the chat's key. */
export class OldEncryptedFileUpload extends EncryptedFileUpload {
  override readonly encAlgorithm = FileEncryptionMethod.Old;

  static async create(
    uploader: Uploader,
    file: File,
    target: UploadTarget,
    chatKey: ByteSource,
  ): Promise<OldEncryptedFileUpload> {
    const wrapped = await EncryptionService.encryptFileKeyWithAccessKey(await importAES_Key(chatKey));
    // The plain key goes to the cipher and the preview only. The fields carry it in its wrapped
    // form, with the IV needed to unwrap it.
    const { fileEncryptionKeyCK: key, fileIv } = wrapped;
    const thumbnail = await getThumbnail(file);
    // Other clients expect the preview under the file's own key and IV.
    const preview =
      thumbnail && (await encryptTextAES_CBC(thumbnail.thumbDataURL, key, fileIv, DataEncoding.HEX));
    return new OldEncryptedFileUpload(uploader, file, target, new FileCipher(key, fileIv), {
      iv: ab2HexString(fileIv),
      ...dimensionsOf(thumbnail),
      file_access_key: wrapped.encryptedFileAccessKey,
      file_access_key_iv: ab2HexString(wrapped.fileAccessIv),
      preview_image_base64: preview?.ciphertext,
    });
  }

  /** With its padding. */
  override get size(): number {
    // CBC padding adds 1 to 16 bytes: 30 bytes become 32, and 32 become 48. The announced file
    // size and the progress both rest on this number.
    return this.file.size + BLOCK - (this.file.size % BLOCK);
  }
}

/** AES-CTR under a key that travels in the device-encrypted message, together with IV and hash. */
export class MegolmEncryptedFileUpload extends EncryptedFileUpload {
  override readonly encAlgorithm = FileEncryptionMethod.Megolm;
  /** An upload of its own, which the queue must be given as well. */
  thumbnailUpload?: MegolmEncryptedFileUpload;

  static async create(
    uploader: Uploader,
    file: File,
    target: UploadTarget,
    withThumbnail: boolean,
  ): Promise<MegolmEncryptedFileUpload> {
    const cipher = new FileCipher(await generateAES_Key(true, undefined, AesMode.CTR));
    const thumbnail = await getThumbnail(file);
    const fields = { iv: '', ...dimensionsOf(thumbnail) };
    const upload = new MegolmEncryptedFileUpload(uploader, file, target, cipher, fields);
    // The thumbnail is encrypted under a key of its own, and passing false ends the recursion
    // after one level.
    if (withThumbnail && thumbnail)
      upload.thumbnailUpload = await this.create(uploader, thumbnail.thumbImage, target, false);
    return upload;
  }

  protected override async uploadFinished(file: CloudFile): Promise<CloudFile> {
    file.sha256 = this.encryptor.digest ?? '';
    // A cancelled thumbnail yields null and leaves the file without a preview. A failed one keeps
    // this waiting until it is resumed or cancelled.
    if (this.thumbnailUpload)
      file.previewFile = (await firstValueFrom(this.thumbnailUpload.$uploadFinished)) ?? undefined;
    return super.uploadFinished(file);
  }
}
