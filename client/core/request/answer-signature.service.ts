/*
 * Verifies the raw text of an answer against the session's public key and rejects rather than
 * yielding false, so that no caller goes on by overlooking the result.
 */
import { Injectable, inject } from '@angular/core';
import { hexStr2Arr } from '@base/crypto/encodings';
import { RSA_SSA_PublicKeyFromPem } from '@base/crypto/key-formats';
import { verifyRSASSA } from '@base/crypto/rsa';
import { TolvarinService } from '../session/tolvarin.service';

/** Tells whether an answer is the server's own word. */
@Injectable({ providedIn: 'root' })
export class AnswerSignatureService {
  private readonly session = inject(TolvarinService);
  private imported?: { pem: string; key: Promise<CryptoKey> };

  async validateSignature(signature: string | null | undefined, rawText: string): Promise<true> {
    if (!signature) throw new Error('keine Signatur übermittelt');
    // The signature covers the text without its own member. Parsing and writing the JSON anew
    // could change bytes and break the match.
    const signed = rawText.replace(`,"signature":"${signature}"`, '');
    const bytes = hexStr2Arr(signature);
    if (!(await verifyRSASSA(await this.serverKey(), signed, bytes))) throw new Error('ungültige Signatur');
    return true;
  }

  /** Imported once; a server chosen later brings another key. */
  private serverKey(): Promise<CryptoKey> {
    const pem = this.session.serverPublicKey;
    // Keeps the promise, not the key, so overlapping calls share one import.
    if (this.imported?.pem !== pem) this.imported = { pem, key: RSA_SSA_PublicKeyFromPem(pem) };
    return this.imported.key;
  }
}
