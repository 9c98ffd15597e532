import { inject, Injector, type Provider } from '@angular/core';
import { isReplaced, tellMissingCode } from '@core/dialogs/missing-code';
import { AttachmentUploads } from '@messaging/sending/attachment-uploads';

/** Lets messages upload their files. The queue's code is fetched with the first one. */
export function provideAttachmentUploads(): Provider {
  return {
    provide: AttachmentUploads,
    useFactory: (): AttachmentUploads => {
      const injector = inject(Injector);
      return {
        async addFiles(...details) {
          const { ResumableFileUploadService } = await import('./uploads').catch(async (error: unknown) => {
            // Without a connection the user need not be told: the message is sent once it is back.
            if (await isReplaced(error)) tellMissingCode(error);
            throw error;
          });
          return injector.get(ResumableFileUploadService).addFiles(...details);
        },
      };
    },
  };
}
