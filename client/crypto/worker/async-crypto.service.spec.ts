/*
 * Checks how AsyncCryptoService shares work with a worker: waiting for it to be ready, matching
 * replies, and recovering when it breaks. No thread is started; a FakeWorker records what was
 * posted, and the test decides when and in which order replies or errors come. Where a real result
 * matters, the recorded request is passed to answerCryptoRequest, the worker's own job code, and
 * its answer is sent back. The last test calls that job code directly, without the service.
 */
import { TestBed } from '@angular/core/testing';
import { DataEncoding, KeyPurpose } from '@base/crypto/enums';
import { encryptRSA_OAEP, generateRSA_KeyPair } from '@base/crypto/rsa';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { answerCryptoRequest } from '@workers/crypto-jobs';
import {
  type CryptoWorkerReply,
  type CryptoWorkerRequest,
  GenerateKeyPairWorkerMessage,
} from '@workers/crypto-messages';
import { Subject } from 'rxjs';
import { AsyncCryptoService, CRYPTO_WORKER } from './async-crypto.service';

/**
 * Has the shape the service expects from CRYPTO_WORKER, where onmessage and onerror are functions
 * that return streams. The subjects deliver at once, so the effects of a reply can be checked on
 * the next line.
 */
class FakeWorker {
  readonly sent: CryptoWorkerRequest[] = [];
  readonly messages = new Subject<MessageEvent>();
  readonly errors = new Subject<Event>();
  terminated = false;
  postMessage = (message: CryptoWorkerRequest) => void this.sent.push(message);
  onmessage = () => this.messages;
  onerror = () => this.errors;
  terminate = () => void (this.terminated = true);
  reply = (data: Partial<CryptoWorkerReply>) => this.messages.next(new MessageEvent('message', { data }));
}

describe('AsyncCryptoService', () => {
  const workers: FakeWorker[] = [];
  const setUp = () => {
    // Emptied in place, because the tests and the start function below share this one array.
    workers.length = 0;
    const start = () => {
      workers.push(new FakeWorker());
      return workers.at(-1);
    };
    // The service is given a function that starts a worker and not a worker itself, so `workers`
    // shows how many it has started and when.
    TestBed.configureTestingModule({ providers: [{ provide: CRYPTO_WORKER, useValue: start }] });
    return TestBed.inject(AsyncCryptoService);
  };

  it('holds requests until the worker is there and matches the replies by identifier', async () => {
    const service = setUp();
    const results = [KeyPurpose.Encryption, KeyPurpose.Signing].map((purpose) =>
      service.generateKeyPair(purpose),
    );
    const [worker] = workers;
    // Both requests have been made, yet only the opening message is out: they wait until the
    // worker has answered it.
    expect(worker.sent.map(({ type }) => type)).toEqual(['InitWorkerMessage']);

    worker.reply({ type: worker.sent[0].type });
    const [, first, second] = worker.sent;
    expect([first, second]).toMatchObject([{ keyType: 'encryption' }, { keyType: 'signing' }]);
    // Same type but a foreign identifier, so it must settle neither request. The two real replies
    // then come in reverse order, and each result must still reach its own caller.
    worker.reply({ type: first.type, identifier: 'somebody else' });
    worker.reply({ type: second.type, identifier: second.identifier, bundle: 'signing' as never });
    worker.reply({ type: first.type, identifier: first.identifier, bundle: 'encryption' as never });
    expect(await Promise.all(results)).toEqual(['encryption', 'signing']);
  });

  it('rejects a failed job alone, and after an error of the worker everything that waits', async () => {
    const service = setUp();
    const failing = service.generateKeyPair('other' as KeyPurpose);
    const waiting = service.generateKeyPair(KeyPurpose.Signing);
    const [worker] = workers;
    worker.reply({ type: worker.sent[0].type });
    // An unknown purpose makes the job fail, and the failure comes back as an ordinary reply.
    // sent[0] is the opening message, so sent[1] belongs to `failing` while sent[2] stays
    // unanswered.
    worker.reply((await answerCryptoRequest(worker.sent[1]))!);
    await expect(failing).rejects.toThrow('purpose "other"');

    worker.errors.next(new ErrorEvent('error', { message: 'out of memory' }));
    await expect(waiting).rejects.toThrow('out of memory');
    expect(worker.terminated).toBe(true);

    // The broken worker has been terminated, so this request must start a second one. Its promise
    // is left open on purpose; only the start counts.
    void service.generateKeyPair(KeyPurpose.Signing);
    expect(workers.length).toBe(2);
  });

  it('opens secrets on the page until a worker is worth it, and again when that one breaks', async () => {
    const { privateKey, publicKey } = await generateRSA_KeyPair(KeyPurpose.Encryption);
    const wrapped = await encryptRSA_OAEP(publicKey, 'chat key', DataEncoding.BASE64);
    const service = setUp();
    const open = async () => new TextDecoder().decode(await service.unwrapSecret(privateKey, wrapped));
    // No worker has replied so far, so these five results can only come from the page. Along the
    // way the service starts a worker, which the next line waits for.
    for (let time = 0; time < 5; time++) expect(await open()).toBe('chat key');
    await vi.waitFor(() => expect(workers).toHaveLength(1));
    const [worker] = workers;
    worker.reply({ type: worker.sent[0].type });

    const opened = open();
    // sent[1] is read without an await after open(), so with a ready worker the request must be
    // posted within the call itself.
    worker.reply((await answerCryptoRequest(worker.sent[1]))!);
    expect(await opened).toBe('chat key');
    const interrupted = open();
    // The opening message, the secret opened before and the interrupted one: the worker had this
    // job when it broke. Unlike the making of keys, which rejects, opening is done over on the
    // page and the caller notices nothing.
    expect(worker.sent).toHaveLength(3);
    worker.errors.next(new Event('error'));
    expect(await interrupted).toBe('chat key');
  });

  it('protects the new private key in both forms when a password is given', async () => {
    const ask = (password?: string) =>
      answerCryptoRequest(new GenerateKeyPairWorkerMessage(KeyPurpose.Encryption, password));
    // The umlaut checks that a password beyond ASCII opens what it has sealed, in the PEM as in
    // the JWK.
    const { PEMs, jwks, cryptoKeyPair } = (await ask('pässword'))!.bundle!;
    const opened = [
      await SubtleCryptoWrapper.RSA_OAEP_privateKeyFromEncryptedPem(PEMs.privateEncrypted!, 'pässword'),
      await SubtleCryptoWrapper.RSA_OAEP_privateKeyFromEncryptedJWK(jwks.privateEncrypted!, 'pässword'),
    ];
    // Opening without an error is not enough: the public half of the opened private key must also
    // be the one from the new pair.
    for (const key of opened)
      expect(await SubtleCryptoWrapper.compareRSA_PublicKeys(key, cryptoKeyPair.publicKey)).toBe(true);
    // An empty password counts as none, so there must be no PEM that opens with an empty text.
    expect((await ask(''))!.bundle!.PEMs.privateEncrypted).toBeUndefined();
  });
});
