import { Injectable, InjectionToken, inject } from '@angular/core';
import type { Bytes } from '@base/crypto/constants';
import { DataEncoding, type KeyPurpose } from '@base/crypto/enums';
import type { KeyPairBundle } from '@base/crypto/key-formats';
import { decryptRSA_OAEP } from '@base/crypto/rsa';
import { whenIdle } from '@base/when-idle';
import {
  CryptoWorkerMessageType,
  type CryptoWorkerReply,
  type CryptoWorkerRequest,
  EncryptKeyAsPem,
  GenerateKeyPairWorkerMessage,
  InitWorkerMessage,
  UnwrapSecret,
} from '@workers/crypto-messages';
import { CryptoWorker } from './crypto-worker';
import type { WorkerWrapper } from './worker-wrapper';

export const CRYPTO_WORKER = new InjectionToken<() => WorkerWrapper>('starts a crypto worker', {
  providedIn: 'root',
  factory: () => () => new CryptoWorker(),
});

/** Opening a few chats is no reason to fetch and start a worker. */
const UNWRAPPINGS_ON_PAGE = 5;

interface PendingRequest {
  resolve(reply: CryptoWorkerReply): void;
  reject(error: Error): void;
}

/** Works with RSA keys off the page's thread. Every request ends: with its result or with an error. */
@Injectable({ providedIn: 'root' })
export class AsyncCryptoService {
  private readonly startWorker = inject(CRYPTO_WORKER);

  private readonly subscriberMap = new Map<string, PendingRequest>();
  private worker?: WorkerWrapper;
  private workerInitialized = false;
  private unwrappings = 0;
  /** Requests from before the worker's first word, in their order. */
  private held: CryptoWorkerRequest[] = [];

  async generateKeyPair(purpose: KeyPurpose, password?: string): Promise<KeyPairBundle> {
    return (await this.request(new GenerateKeyPairWorkerMessage(purpose, password))).bundle!;
  }

  async encryptKeyAsPem(key: CryptoKey, passphrase: string): Promise<string> {
    return (await this.request(new EncryptKeyAsPem(key, passphrase))).key!;
  }

  /**
   * Opens a Base64 text that was encrypted for this key. It takes milliseconds, and where many chats write, each
   * needs it once: then a worker takes over, as soon as it runs.
   */
  async unwrapSecret(key: CryptoKey, wrapped: string): Promise<Bytes> {
    const unwrapHere = () => decryptRSA_OAEP(key, wrapped, DataEncoding.BASE64);
    if (this.workerInitialized)
      return this.request(new UnwrapSecret(key, wrapped)).then(({ secret }) => secret!, unwrapHere);
    if (++this.unwrappings === UNWRAPPINGS_ON_PAGE) whenIdle(() => (this.worker ??= this.start()));
    return unwrapHere();
  }

  private request(message: CryptoWorkerRequest): Promise<CryptoWorkerReply> {
    return new Promise((resolve, reject) => {
      this.worker ??= this.start();
      this.subscriberMap.set(message.identifier, { resolve, reject });
      this.postMessageAfterInit(message);
    });
  }

  private start(): WorkerWrapper {
    const worker = this.startWorker();
    worker.onmessage().subscribe((event) => this.onWorkerMessage(event));
    worker.onerror().subscribe((event) => this.onWorkerError(event));
    worker.postMessage(new InitWorkerMessage());
    return worker;
  }

  private postMessageAfterInit(message: CryptoWorkerRequest): void {
    if (this.workerInitialized) this.worker?.postMessage(message);
    else this.held.push(message);
  }

  private onWorkerMessage({ data }: MessageEvent<CryptoWorkerReply | undefined>): void {
    if (!data?.type) return;
    if (data.type === CryptoWorkerMessageType.InitWorkerMessage) {
      this.workerInitialized = true;
      for (const message of this.held.splice(0)) this.worker?.postMessage(message);
      return;
    }
    const pending = this.subscriberMap.get(data.identifier ?? '');
    if (!pending) return;
    this.subscriberMap.delete(data.identifier!);
    if (data.error === undefined) pending.resolve(data);
    else pending.reject(new Error(data.error));
  }

  /** Nobody knows which request broke the worker: all of them fail, and the next one gets a new worker. */
  private onWorkerError(event: Event): void {
    const reason = event instanceof ErrorEvent && event.message ? event.message : event.type;
    const pending = [...this.subscriberMap.values()];
    this.worker?.terminate();
    this.worker = undefined;
    this.workerInitialized = false;
    this.held = [];
    this.subscriberMap.clear();
    for (const { reject } of pending) reject(new Error(`[ENCRYPTION] The crypto worker failed: ${reason}`));
  }
}
