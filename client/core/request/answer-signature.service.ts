import { Injectable, inject } from '@angular/core';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { TolvarinService } from '../session/tolvarin.service';

/** Tells whether an answer is the server's own word. */
@Injectable({ providedIn: 'root' })
export class AnswerSignatureService {
  private readonly session = inject(TolvarinService);
  private imported?: { pem: string; key: Promise<CryptoKey> };

  async validateSignature(signature: string | null | undefined, rawText: string): Promise<true> {
    if (!signature) throw new Error('keine Signatur übermittelt');
    const signed = rawText.replace(`,"signature":"${signature}"`, '');
    const bytes = SubtleCryptoWrapper.hexStr2Arr(signature);
    if (!(await SubtleCryptoWrapper.verifyRSASSA(await this.serverKey(), signed, bytes)))
      throw new Error('ungültige Signatur');
    return true;
  }

  /** Imported once; a server chosen later brings another key. */
  private serverKey(): Promise<CryptoKey> {
    const pem = this.session.serverPublicKey;
    if (this.imported?.pem !== pem)
      this.imported = { pem, key: SubtleCryptoWrapper.RSA_SSA_PublicKeyFromPem(pem) };
    return this.imported.key;
  }
}
