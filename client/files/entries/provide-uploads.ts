import { inject, Injector, type Provider } from '@angular/core';
import { tellMissingCode } from '@core/dialogs/missing-code';
import { AttachmentUploads } from '@messaging/sending/attachment-uploads';

/** Lets messages upload their files. The queue's code is fetched with the first one. */
export function provideAttachmentUploads(): Provider {
  return {
    provide: AttachmentUploads,
    useFactory: (): AttachmentUploads => {
      const injector = inject(Injector);
      return {
        async addFiles(...details) {
          const { ResumableFileUploadService } = await import('./uploads').catch((error: unknown) => {
            // The message waits, and is sent when the line is back.
            tellMissingCode(error, true);
            throw error;
          });
          return injector.get(ResumableFileUploadService).addFiles(...details);
        },
      };
    },
  };
}
