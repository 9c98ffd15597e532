/*
 * Supplies inert replacements for device encryption, message decryption and encryption, and
 * attachment uploads as a list of Angular providers. The receiving side answers with nothing,
 * while the sending side rejects with NotSendable, so a test that sends without preparing for it
 * meets a rejection instead of a silent success.
 */
import type { Provider } from '@angular/core';
import { DeviceEncryption } from '@crypto/device-encryption';
import { NEVER } from 'rxjs';
import { MegolmDecryption } from '../receiving/megolm-decryption';
import { AttachmentUploads } from '../sending/attachment-uploads';
import { MegolmEncryption } from '../sending/megolm-encryption';
import { NotSendable } from '../sending/not-sendable';

const nothing = () => Promise.resolve();
const refuse = () => Promise.reject(new NotSendable('This test has not provided it.'));

/** Every unit test starts without device encryption and file storage, unless it provides them. */
export default [
  {
    provide: DeviceEncryption,
    useFactory: (): DeviceEncryption => ({
      ready: false,
      libraryLoaded: false,
      init: nothing,
      finishBackup: () => Promise.resolve(),
      isValidDeviceKeys: (_keys): _keys is never => false,
      verifySignature: () => Promise.resolve(false),
    }),
  },
  {
    provide: MegolmDecryption,
    // NEVER neither emits nor completes, so a subscriber just waits and does not take the stream
    // for ended.
    useFactory: (): MegolmDecryption => ({
      pendingEventDecrypted$: NEVER,
      decryptEvent: () => Promise.resolve(null),
      megolmParseParkedKeysForChat: nothing,
    }),
  },
  {
    provide: MegolmEncryption,
    useFactory: (): MegolmEncryption => ({
      megolmEncryptMessage: refuse,
      megolmShareHistoryWithUsers: refuse,
    }),
  },
  { provide: AttachmentUploads, useFactory: (): AttachmentUploads => ({ addFiles: refuse }) },
] satisfies Provider[];
