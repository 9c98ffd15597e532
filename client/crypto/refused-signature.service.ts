import { Injectable, inject } from '@angular/core';
import { Router } from '@angular/router';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { EncryptionService } from './encryption.service';

const codes: string[] = [
  ServerErrorCode.MissingAccessKeySignature,
  ServerErrorCode.InvalidAccessKeySignature,
];

/** Tells that the server took no chat key, as its signature is not valid. */
@Injectable({ providedIn: 'root' })
export class RefusedSignatureService {
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly encryption = inject(EncryptionService);
  private readonly router = inject(Router);

  /** False, without a word, when something else was refused. */
  explain({ shortMessage }: ApiError): boolean {
    const isRefused = codes.includes(shortMessage ?? '');
    if (isRefused) void this.tell();
    return isRefused;
  }

  /** A window that was open while its user made new keys elsewhere signs with the old ones until it asks for the new. */
  async tell(): Promise<void> {
    await this.dialogs.showNotice(
      DialogMessageKind.error,
      'globalError.title',
      'dashboard.chats.chatKeySignature.missingOrInvalid',
    );
    if (await this.encryption.isReplaced()) void this.router.navigateByUrl('/start/set-private-key');
  }
}
