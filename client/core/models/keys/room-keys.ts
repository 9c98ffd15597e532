export enum KeyRequestState {
  Unsent,
  Sent,
  CancellationPending,
  CancellationPendingAndWillResend,
}

export enum KeyImportError {
  InvalidFileFormat = 'invalidFileFormat',
  VersionNotSupported = 'versionNotSupported',
  InvalidSignature = 'invalidSignature',
  DecryptionFailed = 'decryptionFailed',
}

export const toDeviceMessageIdKey = 'org.matrix.msgid';

export const fileIdContentKey = 'com.tolvarin.fileId';

export const customHtmlFormat = 'org.matrix.custom.html';

/** Session keys sent to the key backup per request. */
export const keyBackupBatchSize = 100;

/** The backup waits this long for further new keys … */
export const keyBackupDebounceMs = 3000;

/** … but never longer than this after the last backup. */
export const keyBackupMaxDelayMs = 30_000;

export const keyRequestMergeWindowMs = 200;

export const roomKeyRequestSendDelayMs = 5000;
